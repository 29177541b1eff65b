/*
 * Takes the next step for an accepted request, by separate routes for pose and outfit. A pose
 * request uses what is already known before it asks the service: its receipt, a recorded save,
 * stored result addresses, then a held reply. An outfit request saves its one stored result, or
 * passes the query gate and asks. Both routes share one error handler, which chooses the next
 * delay and the status by the kind of error.
 */
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import { standardDataRecord, taskIdFromResponse } from '../../api/taskReply';
import type { LegacyPendingRequest } from '../../tasks/pose-receipts/legacyJournal';
import type { PoseTerminalReceipt } from '../../tasks/pose-receipts/PoseTerminalReceipt';
import {
  findPoseTerminalReceipt,
  isPosePictureUnsaved,
  markPoseTerminalFileState,
} from '../../tasks/pose-receipts/poseTerminalReceipts';
import { isAt } from '../../tasks/records/requestStage';
import { ageInMinutes, applyLegacyReceipt, chargedPointsOf } from './applyLegacyReceipt';
import { receiptValues } from './classifySubmitFailure';
import {
  RESULT_READY,
  releasePoseJournalEntry,
  TerminalRecordSaveError,
  writePoseOutcome,
} from './poseOutcomes';
import { RESULT_PENDING, type RunnerContext } from './RunnerContext';
import { renewedResultUrls } from './renewedResultUrls';
import { saveLegacyResult } from './saveLegacyResult';
import { adoptRecordedPoseSave, savePoseResult, verifyPoseSavedFile } from './savePoseResult';

/**
 * All three conditions must hold. Other receipts under review aren't asked about again.
 */
const awaitsServiceReceipt = (receipt: PoseTerminalReceipt | undefined): boolean =>
  receipt?.phase === 'review_required' &&
  receipt.serverStatus === 'submission_unknown' &&
  receipt.taskId.startsWith('imageq_');

/** The service may still find out what became of a queued request that it had lost. */
async function recheckReview(
  run: RunnerContext,
  record: LegacyPendingRequest,
  taskId: string,
): Promise<void> {
  try {
    const reply = await run.ask(() => run.api.queryTask(taskId), true);
    // Both the task id and the request id must match before the status is read, so a reply for
    // another request can't change this receipt.
    if (taskIdFromResponse(reply) !== taskId || receiptValues(reply, 'client_request_id')[0] !== record.id) {
      throw new UserRefusal('原任务回执身份不一致');
    }
    const { status } = standardDataRecord(reply);
    // A missing charge becomes NaN, and `NaN >= 0` is false. The string '0' is truthy, so a stated
    // charge of zero counts as known.
    const hasCharge = Number(chargedPointsOf(reply) || Number.NaN) >= 0;
    // A failure replaces the review only when its charge is known; a finished task does so by
    // itself. Any other status leaves the receipt as it is.
    if (isTaskFailed(status) ? hasCharge : isTaskDone(status)) await applyLegacyReceipt(run, record, reply);
  } catch (error) {
    run.list.assertCurrent();
    run.reportLegacyDiagnostic(record, 'query', error);
  }
  // Read again, because the reply may just have replaced the receipt. While it still waits, a
  // request 59 minutes old is asked about every minute, and from 60 minutes on every five.
  if (awaitsServiceReceipt(findPoseTerminalReceipt(record))) {
    run.timers.schedule(record.id, ageInMinutes(record) >= 60 ? 300_000 : 60_000);
  }
}

async function continueFromReceipt(
  run: RunnerContext,
  record: LegacyPendingRequest,
  receipt: PoseTerminalReceipt,
): Promise<void> {
  const { phase } = receipt;
  // A journal entry that can't be removed doesn't hold up the picture; a timer brings the request
  // back for another try.
  if (!releasePoseJournalEntry(run, record.id)) run.timers.retry(record.id, 60_000);
  if (phase === 'saved') markPoseTerminalFileState(receipt, await verifyPoseSavedFile(receipt));
  else if (run.heldSaves.has(record.id)) await run.heldSaves.get(record.id)?.();
  else if (isPosePictureUnsaved(receipt)) await savePoseResult(run, record, receipt);
  else if (awaitsServiceReceipt(receipt)) await recheckReview(run, record, receipt.taskId);
}

async function queryPose(run: RunnerContext, record: LegacyPendingRequest, taskId: string): Promise<void> {
  const receipt = findPoseTerminalReceipt(record);
  if (receipt) return continueFromReceipt(run, record, receipt);
  // Looked for before the result addresses are used, so a picture that is already on disk gets a
  // receipt instead of another save.
  if (record.taskId && (await adoptRecordedPoseSave(run, record))) return;
  const resultUrls = record.generationOriginalResultImages;
  if (resultUrls?.length) {
    return savePoseResult(
      run,
      record,
      (await writePoseOutcome(run, record, { ...RESULT_READY, resultUrls })).receipt,
    );
  }
  // A held reply is one whose receipt hasn't been stored yet. Using it spares a second query.
  await applyLegacyReceipt(
    run,
    record,
    run.heldReplies.get(record.id) ?? (await run.ask(() => run.api.queryTask(taskId))),
  );
}

async function queryOutfit(
  run: RunnerContext,
  record: LegacyPendingRequest,
  taskId: string,
  byUser: boolean,
): Promise<void> {
  const { id, generationOriginalResultImages: urls } = record;
  if (urls?.length === 1) {
    // After a failed save the stored address may have expired, so a current one is asked for. The
    // first save uses the stored one directly.
    const images = isAt(record, 'unsaved') ? await renewedResultUrls(run, taskId, urls) : urls;
    return saveLegacyResult(run, record, images, byUser);
  }
  // When the gate refuses, the service isn't asked; the request only comes back in a minute.
  if (!run.queryGate.begin(id, undefined, byUser)) {
    run.timers.schedule(id, 60_000);
    return void run.store(id, { status: '状态查询暂缓', message: RESULT_PENDING }, 'query_retry');
  }
  const reply = await run.ask(() => run.api.queryTask(taskId));
  // The user may have chosen another folder meanwhile.
  await applyLegacyReceipt(run, run.list.find(id) ?? record, reply);
  // Reached only on success. When something above throws, the shared handler closes the gate with
  // its failure flag instead.
  run.queryGate.finish(id);
}

/** Takes an accepted request one step towards its saved file, and schedules the next. */
export async function queryLegacyTask(
  run: RunnerContext,
  record: LegacyPendingRequest,
  taskId: string,
  byUser: boolean,
): Promise<void> {
  const { list, timers } = run;
  const { id } = record;
  try {
    // `queryPose` declares no fourth parameter, so `byUser` matters only to outfit requests.
    await (list.isPose ? queryPose : queryOutfit)(run, record, taskId, byUser);
    timers.clearFailures(id);
  } catch (error) {
    list.assertCurrent();
    // The service did nothing wrong here, so neither the query status nor the gate is touched. The
    // local write gets another chance after five minutes.
    if (error instanceof TerminalRecordSaveError) {
      timers.schedule(id, 300_000);
      return run.showError(error);
    }
    run.queryGate.finish(id, true);
    run.reportLegacyDiagnostic(record, 'query', error);
    const isRequestError = error instanceof ApiRequestError;
    // Pose requests use the retry timer for any error, starting from 15 seconds. Outfit requests
    // use it only for request errors; a reply that can't be used waits a fixed minute.
    if (list.isPose || isRequestError) timers.retry(id, list.isPose ? 15_000 : 0);
    else timers.schedule(id, 60_000);
    const status = isRequestError ? '状态查询暂不可用' : '任务回执待核对';
    run.store(
      id,
      { taskId, status, message: RESULT_PENDING },
      isRequestError ? 'query_retry' : 'query_protocol_error',
    );
  }
}
