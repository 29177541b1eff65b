/*
 * Takes a stored request one step further after the page has stopped attending to it. The record
 * is normalized first, and a missing task id is looked up; only then can the task be queried. The
 * reply decides what is written: progress, a late charge, a refund, or the full settlement by
 * `settleLegacyTask`. Changes go through `underway.note`, and `underway.task` is read afresh after
 * the early ones, because the lookup may have brought the task id that the rest depends on.
 */
import { isRunningStatus, isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import { isTransientRequestError } from '../../../contracts/errors/unknownOutcome';
import type { ApiClient } from '../../api/ApiClient';
import { isSubmissionUnknownReceipt, taskStatusFromResponse } from '../../api/taskReply';
import type { GenerationTask } from '../records/GenerationTask';
import { isAt, NEVER_ARRIVED } from '../records/requestStage';
import { progressSince } from '../records/simulatedProgress';
import type { TaskTexts, TaskUnderway } from '../records/TaskUnderway';
import { isTaskSavePaused } from '../saving/saveTaskResults';
import { legacySettlementFromResponse } from './legacySettlementFromResponse';
import { type LookupTexts, lookUpLegacyRequest } from './lookUpLegacyRequest';
import { awaitsSettlement, isUnderReview } from './needsLegacyRecovery';
import { normalizeStoredTaskForRecovery } from './normalizeStoredTaskForRecovery';
import { resolveTaskQueryRoute, settlementPointsFromResponse } from './pollTaskStatus';
import { settleLegacyTask } from './settleLegacyTask';

export type RecoveryApi = Pick<ApiClient, 'queryTask' | 'lookupOriginalGenerationRequest'>;

const lookupWords: LookupTexts = {
  rejected: {
    status: '提交失败',
    progress: 0,
    message: '本次提交已结束，未取得任务号。请凭原请求编号核查。',
  },
  stopped: { status: '提交失败', progress: 0, message: '原请求未受理，未扣点。可以重新提交。' },
  needsSupport: {
    status: '结果待确认',
    progress: 0,
    message: '提交结果无法自动确认，请联系客服核查原任务，勿重复提交',
  },
  missing: { status: '提交已停止等待', message: NEVER_ARRIVED },
};

/**
 * One recovery step for an unattended request: looks it up when its task id is unknown, then queries the task
 * once. Throws or returns false when it made no progress.
 */
export async function recoverLegacyTask(
  api: RecoveryApi,
  underway: TaskUnderway,
  actorUserId: number,
): Promise<boolean> {
  underway.note(normalizeStoredTaskForRecovery(underway.task));
  const { regenerateRequest } = underway.task;
  if (!underway.task.taskId && regenerateRequest) {
    const request = { ...underway.task, regenerateRequest };
    underway.note(await lookUpLegacyRequest(api, request, actorUserId, lookupWords));
  }
  const { task } = underway;
  const { taskId } = task;
  // `claim` comes last, so nothing is claimed for a request without a task id or for an account
  // that has left.
  if (!taskId || !underway.isCurrent() || !underway.claim()) return true;
  // Tasks with the v2 route are not queried here. A record whose route and paths contradict each
  // other throws instead.
  if (resolveTaskQueryRoute(taskId, task) || isTaskSavePaused(task)) return true;
  const reply = await api.queryTask(taskId).catch((error: unknown) => earlierReply(task, error));
  if (!underway.isCurrent()) return true;

  const status = taskStatusFromResponse(reply);
  const hasEnded = isTaskDone(status) || isTaskFailed(status);
  // A receipt of unknown submission hasn't ended either, but goes on to `settleLegacyTask`, which
  // marks it for review.
  if (!hasEnded && !isSubmissionUnknownReceipt(reply, taskId, task.id)) {
    const progress = progressSince(task.createdAt);
    const running: TaskTexts = { status: '生成中', progress, message: '原任务已受理，正在生成' };
    // A status that isn't known as running leaves the record untouched.
    if (isRunningStatus(status)) underway.note({ ...running, generationSubmissionState: undefined });
    return true;
  }
  // The pictures are saved already and only the charge is open, so settling again is avoided.
  if (awaitsSettlement(task) && isAt(task, 'saved')) {
    noteCharge(underway, reply);
    return true;
  }
  if (isUnderReview(task) && hasEnded) {
    const settlement = legacySettlementFromResponse(task, reply);
    if (!settlement) return true;
    // The task has ended without success, and the charge on record was not kept: that is a refund,
    // not a result to settle.
    if (!settlement.charged && Number(task.chargedPoints) > 0 && !isTaskDone(status)) {
      noteRefund(underway);
      return true;
    }
  }
  return (await settleLegacyTask(underway, reply)).step !== 'unsaved';
}

/** The results of a finished task can be saved while the service itself doesn't answer, or has forgotten the task. */
function earlierReply(task: GenerationTask, error: unknown) {
  // The made-up reply carries the task's own id, because `settleLegacyTask` compares the ids that
  // a reply names.
  const { taskId, generationOriginalResultImages: results } = task;
  if (!results?.length || !(isTransientRequestError(error) || isAt(task, 'saving', 'unsaved'))) throw error;
  return { data: { task_id: taskId, status: 2, result_urls: results } };
}

function noteCharge(underway: TaskUnderway, reply: unknown): void {
  // Without a clear amount the record stays as it is.
  const points = settlementPointsFromResponse(reply, underway.task)?.points;
  if (points === undefined) return;
  underway.followUser();
  const details = { ...underway.task.details, legacyImageSettlement: 'confirmed' };
  underway.note({ chargedPoints: points, details });
}

/**
 * Setting the charge to "0" also keeps a later step from noting the same refund, since that needs
 * a charge above 0.
 */
function noteRefund(underway: TaskUnderway): void {
  underway.note({
    status: '生成失败',
    progress: 0,
    message: '已退款，实扣 0 点。',
    generationSubmissionState: undefined,
    chargedPoints: '0',
    details: { ...underway.task.details, legacyLastConfirmedStatus: 'timeout_refunded' },
  });
}
