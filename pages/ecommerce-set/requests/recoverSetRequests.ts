import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { isSameJson } from '../../../contracts/values/records';
import { surroundings } from '../../base/surroundings';
import { storedTask } from '../../tasks/records/generationTaskStore';
import { acquireBatchPollTask, releaseBatchPollTask } from '../../tasks/records/taskClaims';
import { hasEnded } from '../records/setRecords';
import { ANALYSIS_UNCONFIRMED_MESSAGE } from '../replies/readSetAnalysis';
import { withModeAndCount } from '../state/modePlans';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { endPendingRequest, isCurrentRequest, sayWaiting, updatePendingRequest } from './currentRequest';
import {
  type EcommerceSetPendingRequest,
  ecommercePendingAction,
  isExpiredLostRequest,
  isOfMarket,
  LOST_REQUEST_MS,
  lostRequestMessage,
  SET_TASK_WAIT_MS,
} from './EcommerceSetPendingRequest';
import {
  acceptSetAnalysis,
  failSetRequest,
  isLastReply,
  pollSetTask,
  querySetTask,
} from './followSetRequest';
import { listParkedSetRequests, parkSetRequest, unparkSetRequest } from './parkedSetRequests';
import { readPendingSetRequest } from './pendingSetRequests';
import { applySetGenerationReply } from './wholeSetReply';

const RESUME_DELAY_MS = 5_000;
/** The service doesn't know the task, and never will. */
const TASK_GONE_STATUSES: readonly unknown[] = [400, 404, 410];

function takeUp(designer: SetDesigner, request: EcommerceSetPendingRequest): void {
  if (request.status === 'completed_analysis' && request.analysisSnapshot) {
    acceptSetAnalysis(designer, request, request.analysisSnapshot);
  } else if (!request.taskId) {
    updatePendingRequest(designer, request, { status: 'deferred' });
    designer.say(lostRequestMessage(request), 'idle');
  } else {
    const text = request.kind === 'analysis' ? '正在恢复未完成的分析任务' : '正在恢复未完成的整套生成任务';
    sayWaiting(designer, request, text);
    void pollSetTask(designer, request);
  }
}

/** The form as it was when a retired generation started, with the rows that the page has by now. */
function formOfRequest(
  state: SetDesignerState,
  request: EcommerceSetPendingRequest,
): Partial<SetDesignerState> {
  const {
    selectedModel: model,
    resolution,
    format,
    notes = state.notes,
    items = [],
    analysisId = '',
  } = request;
  return {
    ...withModeAndCount(state, request.mode, request.imageCount),
    ratio: request.outputRatio,
    ...(items.length > 0 && { items, analysisId }),
    model,
    resolution,
    format,
    notes,
  };
}

/** Takes up the account's stored request, unless the page of the other market follows it. */
export function recoverPendingOnMount(designer: SetDesigner): void {
  const request = readPendingSetRequest(designer.ownerKey);
  if (!request || !isOfMarket(designer, request) || !acquireBatchPollTask(request.clientRequestId)) return;
  const isRetired = request.kind === 'generation';
  designer.set({ ...(isRetired && formOfRequest(designer.state, request)), pending: request });
  takeUp(designer, request);
}

function resumeDeferredRequest(designer: SetDesigner): void {
  const { pending } = designer.state;
  if (!pending || !designer.isSignedIn) return;
  void pollSetTask(designer, { ...pending, deadlineAt: surroundings.now() + SET_TASK_WAIT_MS });
}

/** Holds the claim on the current request, and resumes it whenever it is deferred. Returns its stop. */
export function watchCurrentRequest(designer: SetDesigner): () => void {
  let cancelResume = () => {};
  const unsubscribe = designer.store.subscribe(({ pending }, { pending: before }) => {
    if (pending === before) return;
    if (before) releaseBatchPollTask(before.clientRequestId);
    if (pending) acquireBatchPollTask(pending.clientRequestId);
    cancelResume();
    if (ecommercePendingAction(pending) === 'resume') {
      cancelResume = surroundings.after(RESUME_DELAY_MS, () => resumeDeferredRequest(designer));
    }
  });
  return () => {
    designer.set({ pending: null });
    unsubscribe();
  };
}

/** A current request without a task id: an earlier sign-in may still store its late reply, else it expires. */
export function checkLostRequest(designer: SetDesigner): void {
  const { pending } = designer.state;
  if (!pending || ecommercePendingAction(pending) !== 'release') return;
  const stored = readPendingSetRequest(designer.ownerKey);
  if (stored?.clientRequestId === pending.clientRequestId && (stored.taskId || stored.analysisSnapshot)) {
    takeUp(designer, stored);
  } else if (pending.startedAt > surroundings.now()) {
    // The clock was set back: the wait starts again.
    updatePendingRequest(designer, pending, { startedAt: surroundings.now() });
  } else if (isExpiredLostRequest(pending, surroundings.now())) {
    endPendingRequest(designer, pending);
    designer.releaseGuard(pending.clientRequestId);
    designer.say(ANALYSIS_UNCONFIRMED_MESSAGE, 'analysis_failed');
  }
}

/** Whether nothing is left to do for a parked request. An analysis waits for the page of its market, which has its rows. */
async function settleParked(
  designer: SetDesigner,
  request: EcommerceSetPendingRequest,
  isCurrent: () => boolean,
): Promise<boolean> {
  const { kind, status, taskId, startedAt, analysisSnapshot } = request;
  const now = surroundings.now();
  if (status === 'completed_analysis' && !analysisSnapshot) return true;
  if (!taskId && !analysisSnapshot) {
    if (startedAt > now) parkSetRequest({ ...request, startedAt: now });
    return isExpiredLostRequest(request, now);
  }
  const isAnalysis = kind === 'analysis';
  if (isAnalysis && (!isOfMarket(designer, request) || isCurrentRequest(designer.state, request)))
    return false;
  try {
    const reply = analysisSnapshot ?? (await querySetTask(designer, request));
    if (!isCurrent() || !isLastReply(request, reply)) return false;
    if (isAnalysis) {
      acceptSetAnalysis(designer, request, reply);
      return true;
    }
    await applySetGenerationReply(designer, request, reply);
    const record = storedTask(request.localTaskId ?? '');
    return record !== undefined && (hasEnded(record) || Boolean(record.resultImages?.length));
  } catch (error) {
    // For a while, a service that is being updated may not know it either.
    const isGone = TASK_GONE_STATUSES.includes(apiErrorStatus(error)) && now - startedAt > LOST_REQUEST_MS;
    if (isGone && isAnalysis) failSetRequest(designer, request, error);
    return isGone;
  }
}

export async function sweepParkedRequests(designer: SetDesigner): Promise<void> {
  const { ownerKey } = designer;
  const isCurrent = designer.beginOperation();
  const showParked = () => {
    const parked = listParkedSetRequests(ownerKey);
    if (!isSameJson(parked, designer.state.parked)) designer.set({ parked });
    return parked;
  };
  for (const request of showParked()) {
    if (!isCurrent()) return;
    if (await settleParked(designer, request, isCurrent)) unparkSetRequest(request);
  }
  showParked();
}
