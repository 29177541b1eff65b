import type { LegacyPendingRequest } from '../../tasks/pose-receipts/legacyJournal';
import { POSE_PHASE_STATUSES } from '../../tasks/pose-receipts/PoseTerminalReceipt';
import { writeTogether } from '../../tasks/records/generationTaskStore';
import { writePoseOutcome } from './poseOutcomes';
import type { RunnerContext } from './RunnerContext';

/** Ends requests that were refused or cancelled. Returns what to append to the page's message. */
export async function endUnchargedRequests(
  run: RunnerContext,
  records: readonly LegacyPendingRequest[],
  phase: 'submit_rejected' | 'cancelled',
  message: string,
): Promise<string> {
  const { list } = run;
  list.assertCurrent();
  const status = POSE_PHASE_STATUSES[phase];
  const ended = records.map(
    (record): LegacyPendingRequest => ({
      ...record,
      generationSubmissionState: 'unconfirmed',
      status,
      progress: 0,
      message,
    }),
  );
  if (list.isPose) {
    const outcomes = await Promise.all(
      ended.map((record) => writePoseOutcome(run, record, { phase, message })),
    );
    return outcomes.every(({ isReleased }) => isReleased)
      ? ''
      : '；本地终态已保留，但任务空间暂未释放，请检查磁盘空间';
  }
  if (ended.length > 0) list.remove(ended.map(({ id }) => id));
  writeTogether(() => ended.forEach(list.mirror));
  for (const record of ended) {
    run.forget(record.id);
    run.report(record, phase);
  }
  return '';
}

export async function markSubmitRejected(
  run: RunnerContext,
  record: LegacyPendingRequest,
  message: string,
): Promise<void> {
  run.outlets.show(
    message + (await endUnchargedRequests(run, [record], 'submit_rejected', message)),
    'error',
  );
}

/** The service says that the request never reached a model. */
export const markNeverAccepted = (run: RunnerContext, record: LegacyPendingRequest): Promise<void> =>
  markSubmitRejected(run, { ...record, chargedPoints: '0' }, '原请求未受理，未扣点。可以重新提交。');
