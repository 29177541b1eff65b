import { failureMessage } from '../../../contracts/errors/failureMessage';
import { generationV2QueryPath } from '../../../contracts/generation-v2/taskReceipts';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { accountScopeOf } from '../../base/accountScope';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { surroundings } from '../../base/surroundings';
import { lookupAnswer } from '../generation-v2/lookupAnswer';
import { followTask } from '../legacy/followTask';
import { type LookupTexts, lookUpLegacyRequest, missingRequestChanges } from '../legacy/lookUpLegacyRequest';
import { neverSentTexts } from '../legacy/needsLegacyRecovery';
import { type GenerationTask, isUnsettled } from '../records/GenerationTask';
import { loadGenerationTasks } from '../records/generationTaskStore';
import { NEVER_ARRIVED } from '../records/requestStage';
import { type TaskTexts, TaskUnderway } from '../records/TaskUnderway';
import { isTaskSavePaused } from '../saving/saveTaskResults';
import { replayRoute } from './replayRoute';

type RecoveryApi = Pick<
  ApiClient,
  'queryTask' | 'lookupOriginalGenerationRequest' | 'lookupGenerationV2Request'
>;

const rejected: TaskTexts = {
  status: '提交失败',
  progress: 100,
  message: '服务端确认新请求未受理、未扣点',
};
const needsSupport: TaskTexts = {
  status: '提交已停止等待',
  message: '提交结果无法自动确认，请凭新请求编号联系支持',
};
const missing: TaskTexts = { status: '提交已停止等待', message: NEVER_ARRIVED };
const lookupWords: LookupTexts = { rejected, stopped: rejected, needsSupport, missing };

const needsRecovery = (task: GenerationTask): boolean =>
  Boolean(task.details?.replaySourceTaskId) &&
  task.generationSubmissionState !== 'support_required' &&
  (task.generationSubmissionState === 'unconfirmed' || isUnsettled(task));

/** Recovers unattended regenerations after a restart or an unknown outcome. Never submits. */
export async function recoverReplayTasks(api: RecoveryApi, session: AccountSession): Promise<void> {
  if (!session.access_token || !makeScopeGuard(accountScopeOf(session))()) return;
  const open = loadGenerationTasks().filter(needsRecovery);
  await Promise.all(open.map((task) => recover(api, new TaskUnderway(task), session.actor_user_id)));
}

async function recover(api: RecoveryApi, underway: TaskUnderway, actorUserId: number): Promise<void> {
  if (isTaskSavePaused(underway.task) || !underway.claim()) return;
  const road = replayRoute(api);
  try {
    if (!underway.task.taskId) underway.note(await findTask(api, underway.task, actorUserId));
    if (underway.task.taskId && underway.claim()) await followTask(underway, { ...road, byPage: true });
  } catch (error) {
    underway.note(road.words?.interrupted?.(failureMessage(error).text) ?? {});
  } finally {
    underway.release();
  }
}

async function findTask(
  api: RecoveryApi,
  task: GenerationTask,
  actorUserId: number,
): Promise<Partial<GenerationTask>> {
  const { id, regenerateRequest } = task;
  if (task.generationSubmissionState === 'unconfirmed' || !regenerateRequest) {
    return { ...neverSentTexts, generationSubmissionState: 'rejected' };
  }
  const message = '已找到原提交的新任务，正在恢复结果';
  if (regenerateRequest.submitMethod !== 'generation-v2') {
    const request = { ...task, regenerateRequest };
    const changes = await lookUpLegacyRequest(api, request, actorUserId, lookupWords);
    return changes.taskId ? { ...changes, message } : changes;
  }
  const askedAt = surroundings.now();
  const answer = lookupAnswer(await api.lookupGenerationV2Request(id), id);
  if (answer === 'not_found') return missingRequestChanges(task, missing, askedAt);
  if (typeof answer === 'string') return {};
  const { taskId } = answer;
  if (!taskId) return { ...rejected, generationSubmissionState: 'rejected' };
  return {
    taskId,
    generationQueryPath: generationV2QueryPath(taskId),
    generationSubmissionState: undefined,
    status: '正在恢复连接',
    message,
  };
}
