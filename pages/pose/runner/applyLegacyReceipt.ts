/*
 * Applies a service reply to a stored request: it checks that the two belong together, records the
 * progress and chooses what follows. An open task is polled again, one that the service can't
 * account for is put under review, and an ended one is completed or failed. Pose and outfit
 * requests part at that point. A pose outcome is written as a receipt and its picture is left to a
 * later step, while an outfit result is saved within the same call.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  isReviewStatus,
  isRunningStatus,
  isTaskDone,
  isTaskFailed,
} from '../../../contracts/errors/taskStatusWords';
import { recordText } from '../../../contracts/values/fieldText';
import { asPlainObject } from '../../../contracts/values/records';
import { announceQuotaChange } from '../../api/quotaChange';
import {
  isSubmissionUnknownReceipt,
  pointFromResponse,
  resultUrlsFromResponse,
  standardDataRecord,
  taskIdFromResponse,
  taskStatusFromResponse,
} from '../../api/taskReply';
import { isoNow } from '../../base/isoNow';
import { surroundings } from '../../base/surroundings';
import type { LegacyPendingRequest } from '../../tasks/pose-receipts/legacyJournal';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { SENT_AT } from '../../tasks/records/lostRequests';
import { publicTaskFailureMessage } from '../../tasks/records/taskDisplay';
import { isLegacyProtocol, receiptValues } from './classifySubmitFailure';
import type { RecordChanges } from './LegacyRequestList';
import { type PoseOutcome, RESULT_READY, writePoseOutcome } from './poseOutcomes';
import type { RunnerContext } from './RunnerContext';
import { releaseLegacyRecord, saveLegacyResult } from './saveLegacyResult';

const POLL_MS = 3_000;
const REFUNDED = 'timeout_refunded';

/**
 * Accepts 0, 0.0 and 0.00, as a number or as text. A missing value becomes the text "undefined"
 * and fails, so an absent charge doesn't pass for a refund.
 */
const isZero = (points: unknown): boolean => /^0(?:\.00?)?$/.test(String(points));

/** Since it was sent: it can have waited for the user for days. */
export const ageInMinutes = ({ details, createdAt = '' }: GenerationTask): number =>
  (surroundings.now() - Date.parse(details?.[SENT_AT] ?? createdAt)) / 60_000;

export const chargedPointsOf = (reply: unknown): string =>
  pointFromResponse(reply, ['charged_points', 'chargedPoints']);

/**
 * A reply that names no request or no task is taken to mean the stored one, but a different name
 * throws. With no task id on either side it throws too, since there would be nothing to query by.
 */
function checkedTaskId(record: LegacyPendingRequest, reply: unknown): string {
  const named = taskIdFromResponse(reply);
  const requestId = asPlainObject(reply).client_request_id ?? record.id;
  if (requestId !== record.id || (named && record.taskId && named !== record.taskId)) {
    throw new UserRefusal('服务端任务回执身份不一致，系统将继续查询原请求');
  }
  const taskId = named || record.taskId;
  if (!taskId) throw new UserRefusal('服务端尚未返回任务编号，系统将继续查询原请求');
  if (!isLegacyProtocol(reply, taskId, record))
    throw new UserRefusal('服务端回执模型或查询协议不一致，系统将继续查询原请求');
  return taskId;
}

function poseFailure(
  { taskId = '', chargedPoints }: LegacyPendingRequest,
  reply: unknown,
  status: string,
): PoseOutcome {
  // A refund needs both signs: zero points on the record, which already include those of the
  // reply, and a `charged` field that is false. Zero points alone get the ordinary failure
  // message.
  const isRefunded = isZero(chargedPoints) && receiptValues(reply, 'charged').includes(false);
  const text = recordText(standardDataRecord(reply), ['message']) || recordText(reply, ['message']);
  // A timeout refund can also arrive under another failure status. It is then known by its id
  // prefix and its wording, and ends in the same outcome; the `s` flag lets the two phrases stand
  // on different lines.
  const isQueueTimeout = isRefunded && taskId.startsWith('imageq_') && /回执超时.*预扣点数已返还/s.test(text);
  if (status === REFUNDED || isQueueTimeout) {
    return {
      phase: 'failed',
      serverStatus: REFUNDED,
      chargedPoints: '0',
      message: '回执超时，已退点，实际扣费 0 点。',
    };
  }
  return {
    phase: 'failed',
    message: isRefunded ? '服务端确认生成失败，已退点。' : publicTaskFailureMessage(reply),
  };
}

async function endPoseRequest(
  run: RunnerContext,
  record: LegacyPendingRequest,
  reply: unknown,
  status: string,
): Promise<void> {
  // Set before the first await, so that the reply is still at hand if writing the receipt fails.
  run.heldReplies.set(record.id, reply);
  if (isTaskFailed(status))
    return void (await writePoseOutcome(run, record, poseFailure(record, reply, status)));
  const resultUrls = resultUrlsFromResponse(reply);
  // One request stands for one picture. With none or several, the URLs are kept in a receipt for
  // review and nothing is saved.
  if (resultUrls.length !== 1) {
    const message = `结果数量不符：原请求 1 张，服务端返回 ${resultUrls.length} 张；已停止自动查询并保留原结果，请联系客服核查资源是否可用。不会自动保存或重新生成。`;
    return void (await writePoseOutcome(run, record, { phase: 'review_required', resultUrls, message }));
  }
  await writePoseOutcome(run, record, { ...RESULT_READY, resultUrls });
  // The next step saves it, so that a slow download doesn't hold up the sending of a batch.
  run.timers.cancel(record.id);
  // `schedule` keeps a timer that is already pending, so without the cancel above a waiting poll
  // would decide when the saving starts.
  run.timers.schedule(record.id, 0);
}

async function endOutfitRequest(
  run: RunnerContext,
  record: LegacyPendingRequest,
  reply: unknown,
  status: string,
): Promise<void> {
  if (isTaskFailed(status)) {
    const message = status === REFUNDED ? '服务端确认生成超时，已退点。' : publicTaskFailureMessage(reply);
    const failed = run.list.update(record.id, { status: '生成失败', progress: 100, message });
    releaseLegacyRecord(run, failed);
    return run.report(failed, 'terminal_failed');
  }
  const urls = resultUrlsFromResponse(reply);
  // A wrong count throws here and leaves the request open, whereas a pose with the same count goes
  // to review.
  if (urls.length !== 1) throw new UserRefusal('服务端结果数量与任务不一致，系统将继续查询原任务');
  await saveLegacyResult(run, record, urls);
}

/** The service accepted the request and can't tell what became of it. */
async function awaitSupport(run: RunnerContext, record: LegacyPendingRequest): Promise<void> {
  if (run.list.isPose) {
    const message = '上游回执待确认，系统会自动核对原任务和费用。';
    await writePoseOutcome(run, record, {
      phase: 'review_required',
      serverStatus: 'submission_unknown',
      message,
    });
    // A pose under review is still asked about after a minute. An outfit, below, is released and
    // its timer cancelled, so it gets no further poll.
    run.timers.schedule(record.id, 60_000);
    return run.outlets.show(message, 'warning');
  }
  const message = '原任务已受理，上游未返回可确认的结果。已停止自动查询，请凭任务号核查。';
  const stopped = {
    ...record,
    status: '任务回执待核对',
    generationSubmissionState: 'support_required',
    message,
  } as const;
  run.list.release(stopped);
  run.forget(record.id);
  run.report(stopped, 'support_required');
  run.outlets.show(message, 'warning');
}

function pollDelay(record: LegacyPendingRequest, status: string): number {
  // Only a running pose slows down. Sent 20 minutes ago it waits 60 s, and from an hour on 300 s,
  // while an outfit of any age keeps 3 s. An unreadable date gives NaN, which fails both
  // comparisons and also keeps 3 s.
  const minutes = record.page === 'pose_generation' && isRunningStatus(status) ? ageInMinutes(record) : 0;
  if (minutes >= 60) return 300_000;
  return minutes >= 15 ? 60_000 : POLL_MS;
}

/** Applies the reply to a submission or a query. Throws, and changes nothing, when the reply can't be trusted. */
export async function applyLegacyReceipt(
  run: RunnerContext,
  stored: LegacyPendingRequest,
  reply: unknown,
): Promise<void> {
  const { list, timers } = run;
  const { id } = stored;
  list.assertCurrent();
  const taskId = checkedTaskId(stored, reply);
  run.acceptedTaskIds.set(id, taskId);
  const status = taskStatusFromResponse(reply, '');
  const { terminal, charged_points: points } = asPlainObject(reply);
  // A timeout refund is believed only with `terminal` true and zero points, both at the top level
  // of the reply. Otherwise it throws before the quota change is announced or the record is
  // updated.
  if (status === REFUNDED && !(terminal === true && isZero(points))) {
    throw new UserRefusal('服务端退款终态回执不完整，系统将继续查询原任务');
  }
  const hasEnded = isTaskDone(status) || isTaskFailed(status);
  // Polls repeat the same news, so a runner announces the quota at most twice per request: once on
  // acceptance and once at the end. A first reply that is already final gives only the second.
  const milestone = `${id}:${hasEnded ? 'terminal' : 'accepted'}`;
  if (!run.announced.has(milestone)) announceQuotaChange();
  run.announced.add(milestone);

  const delay = pollDelay(stored, status);
  const isUnderReview = isReviewStatus(status);
  const isSlow = delay > POLL_MS;
  const message = isSlow ? '上游仍在处理；查询已放缓，原任务已保留' : '服务端已确认任务状态，正在处理';
  // Dated only when the status changes: a date on every poll would rewrite the whole journal each time.
  const isNews = status !== stored.details.legacyLastConfirmedStatus;
  const confirmed = {
    legacyLastConfirmedAt: isoNow(),
    legacyLastConfirmedStatus: status,
  };
  // A reply without points keeps the charge that is already stored.
  const changes: RecordChanges = {
    taskId,
    status: isUnderReview ? '服务端正在核对' : '生成中',
    progress: 55,
    chargedPoints: chargedPointsOf(reply) || stored.chargedPoints,
    message: isUnderReview ? '服务端尚未确认原任务结果，正在按原任务编号查询' : message,
    reason: isSlow ? 'busy' : 'other',
    details: { ...stored.details, ...(isNews && confirmed) },
  };
  const isLost = isSubmissionUnknownReceipt(reply, taskId, id);
  // A pose receipt replaces the journal entry, which needs only the task id to be matched with it.
  const goesToReceipt = list.isPose && (hasEnded || isLost) && stored.taskId;
  // If the stored record has no task id yet, it is written first even when the task has ended,
  // because the receipt is matched by that id.
  const record = goesToReceipt
    ? { ...stored, ...changes }
    : run.store(id, changes, isUnderReview ? 'query_retry' : 'accepted');
  // Comes before the check for an end, so a reply that counts as both goes to review.
  if (isLost) return awaitSupport(run, record);
  if (hasEnded) return (list.isPose ? endPoseRequest : endOutfitRequest)(run, record, reply, status);
  // Reached only while the task is open. Under review, a pose is asked again after 10 s and an
  // outfit after 60 s.
  timers.schedule(id, isUnderReview ? (list.isPose ? 10_000 : 60_000) : delay);
}
