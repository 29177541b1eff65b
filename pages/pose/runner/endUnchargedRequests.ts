import { surroundings } from '../../base/surroundings';
import type { LegacyPendingRequest } from '../../tasks/pose-receipts/legacyJournal';
import { POSE_PHASE_STATUSES } from '../../tasks/pose-receipts/PoseTerminalReceipt';
import { pageTasks, writeTogether } from '../../tasks/records/generationTaskStore';
import { isAt } from '../../tasks/records/requestStage';
import type { MessageReason } from '../../ui/Tone';
import { writePoseOutcome } from './poseOutcomes';
import type { RunnerContext } from './RunnerContext';

const ORPHAN_RETRY_MS = 5_000;

/**
 * Ends requests that were refused or cancelled, which their cards say. Returns what to append to the page's message, if
 * it tells of them too.
 */
export async function endUnchargedRequests(
  run: RunnerContext,
  records: readonly LegacyPendingRequest[],
  phase: 'submit_rejected' | 'cancelled',
  message: string,
  reason?: MessageReason,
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
      reason: reason ?? 'other',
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
  endOrphanedOutfitCards(run);
  for (const record of ended) {
    run.forget(record.id);
    run.report(record, phase);
  }
  return '';
}

/** Full storage or a kill can leave a cancelled request's card as it was, after its journal entry has gone. */
export function endOrphanedOutfitCards(run: RunnerContext): void {
  const { list } = run;
  if (!list.isCurrent) return;
  const journalled = new Set(list.read().map(({ id }) => id));
  const orphans = pageTasks('outfit_batch', list.businessMode).filter(
    (task) =>
      isAt(task, 'preparing') &&
      !task.details?.replaySourceTaskId &&
      task.regenerateRequest?.submitMethod !== 'generation-v2' &&
      !journalled.has(task.id),
  );
  const ending = { status: POSE_PHASE_STATUSES.cancelled, progress: 0, message: '尚未提交，已取消此请求' };
  if (orphans.every((task) => list.mirror({ ...task, ...ending }))) return;
  surroundings.after(ORPHAN_RETRY_MS, () => endOrphanedOutfitCards(run));
}

/** The service says that the request never reached a model. */
export const endNeverAccepted = (run: RunnerContext, record: LegacyPendingRequest): Promise<string> =>
  endUnchargedRequests(
    run,
    [{ ...record, chargedPoints: '0' }],
    'submit_rejected',
    '原请求未受理，未扣点。可以重新提交。',
  );
