/*
 * Submits a stored request and records what came of it. `submitGeneration` gets `beforeSend` as a
 * callback, which compares the final body with the journal and stores the phase `submitting`
 * before the request leaves. A reply goes to `applyLegacyReceipt`; a failure goes to
 * `recordSubmitFailure`, which looks for a task id, then for doubt, and only then ends the
 * request. The flag `sent` carries the difference between failing before and after departure.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  assertReferenceUrlsFresh,
  PoseGenerationImageExpiredError,
} from '../../../contracts/pose/poseReferences';
import type { PlainRecord } from '../../../contracts/values/records';
import { isSameJson } from '../../../contracts/values/records';
import { isoNow } from '../../base/isoNow';
import { assertReserve } from '../../base/storageReserve';
import { surroundings } from '../../base/surroundings';
import {
  canonicalLegacyRequest,
  isSameLegacyRequest,
} from '../../tasks/pose-receipts/canonicalLegacyRequest';
import { isUnsentLegacyTask, type LegacyPendingRequest } from '../../tasks/pose-receipts/legacyJournal';
import { findPoseTerminalReceipt } from '../../tasks/pose-receipts/poseTerminalReceipts';
import { SENT_AT } from '../../tasks/records/lostRequests';
import { applyLegacyReceipt } from './applyLegacyReceipt';
import { classifySubmitFailure, receiptEcho, taskIdFromFailureReceipt } from './classifySubmitFailure';
import { endUnchargedRequests } from './endUnchargedRequests';
import type { RunnerContext } from './RunnerContext';

/**
 * The journal state alone isn't enough: a known task id or a receipt shows that the request has
 * already got further.
 */
export const isSendable = (run: RunnerContext, record: LegacyPendingRequest): boolean =>
  isUnsentLegacyTask(record) && !run.taskIdOf(record) && !findPoseTerminalReceipt(record);

async function recordSubmitFailure(
  run: RunnerContext,
  record: LegacyPendingRequest,
  error: unknown,
  sent: boolean,
): Promise<void> {
  const { list, timers } = run;
  const { id } = record;
  // The next line throws when the account has left, so a definite refusal is noted before it. An
  // uncertain failure isn't noted.
  if (sent && !list.isCurrent && !classifySubmitFailure(error, sent, id).uncertain) list.noteRefusal(id);
  list.assertCurrent();
  run.reportLegacyDiagnostic(record, 'submit', error);
  // A task id arrived by another way while this failure was on its way. The task counts, so it is
  // queried at once and the failure isn't stored.
  if (run.taskIdOf(list.find(id) ?? record)) return timers.schedule(id, 0);
  const echo = receiptEcho(error);
  const details = echo ? { outfitLegacyReceipt: echo } : undefined;
  // Even a failed reply can name the task that was created. Then the request counts as accepted
  // and isn't ended.
  const taskId = taskIdFromFailureReceipt(error, record);
  // Scheduled before the writes below, which may fail. A request that ends here cancels it.
  if (sent) timers.schedule(id, taskId ? 0 : undefined);
  if (taskId) {
    return void run.store(
      id,
      { taskId, status: '正在查询已受理任务', message: '已取得原任务编号，正在查询结果', details },
      'accepted',
    );
  }
  const { uncertain, message, reason } = classifySubmitFailure(error, sent, id);
  // In doubt the request isn't ended as uncharged; it keeps its id, by which its fate can be
  // looked up.
  if (uncertain) return void run.store(id, { status: '提交状态待核对', message, details }, 'unknown');
  // An expired picture keeps its own message, which takes the place of the general one.
  const refusal = error instanceof PoseGenerationImageExpiredError ? error.message : message;
  const note = await endUnchargedRequests(run, [record], 'submit_rejected', refusal, reason);
  run.outlets.show(refusal + note, 'error', reason);
}

/** The only place from which these requests leave. One that may have left, or was cancelled, is skipped. */
export async function sendLegacyRequest(
  run: RunnerContext,
  { id, regenerateRequest }: LegacyPendingRequest,
): Promise<void> {
  const { list } = run;
  const stored = list.find(id);
  if (!stored || !isSendable(run, stored)) return;
  // The caller's copy must equal the stored request, so an outdated one can't be submitted under
  // the same id.
  if (!isSameJson(stored.regenerateRequest, regenerateRequest)) throw new UserRefusal('原换装请求已变化');
  assertReserve();
  const { payload } = regenerateRequest;
  let record = stored;
  let sent = false;
  let storageError: unknown;
  const beforeSend = (body: PlainRecord) => {
    // Read afresh, since the state may have changed after the first check and before the body is
    // ready.
    const latest = list.find(id);
    if (!latest || !isSendable(run, latest)) throw new UserRefusal('原换装任务已受理或内容已变化');
    if (!isSameLegacyRequest(body, payload, latest))
      throw new UserRefusal('原换装请求的素材、提示词或尺寸发生变化，不能提交');
    if (list.isPose) assertReferenceUrlsFresh(canonicalLegacyRequest(body, latest).urls, surroundings.now());
    // Keeps the exact body and the time of sending, stored before departure so that they survive a
    // lost reply.
    const details = { outfitLegacySerializedBody: JSON.stringify(body), [SENT_AT]: isoNow() };
    try {
      // Takes over the stored version, so the reply or failure is applied to a record that already
      // includes these details.
      record = run.store(
        id,
        { generationSubmissionState: 'unknown', status: '提交中', message: '正在提交', details },
        'submitting',
      );
    } catch (error) {
      // Remembered apart, so the outer catch can tell a failed local write from a failed
      // submission even if the error is wrapped on its way through `submitGeneration`.
      storageError = error;
      throw error;
    }
    // Set only after the write. A refusal or storage error above therefore counts as not sent.
    sent = true;
  };
  await run.once('request', id, async () => {
    try {
      const imageAdmission = list.isPose && stored.selectedClientModel === 'image_gpt';
      // The clone keeps `payload` unchanged, because `beforeSend` compares the outgoing body with
      // it.
      const reply = await run.api.submitGeneration(structuredClone(payload), beforeSend, { imageAdmission });
      await applyLegacyReceipt(run, record, reply);
    } catch (error) {
      // Nothing is wrong with the request: it stays unsent, and the batch stops.
      if (storageError) throw storageError;
      await recordSubmitFailure(run, record, error, sent);
    }
  });
}
