import { imageSetModeLabel } from '../../../contracts/ecommerce-set/setModes';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { errorPayloadOrSelf } from '../../../contracts/errors/errorPayload';
import { isLoginExpiredError } from '../../../contracts/errors/loginExpiry';
import { asPlainObject } from '../../../contracts/values/records';
import { announceQuotaChange } from '../../api/quotaChange';
import { announce } from '../../base/announce';
import { surroundings } from '../../base/surroundings';
import { wait } from '../../base/wait';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { patchGenerationTask } from '../../tasks/records/generationTaskStore';
import { asRecorded } from '../../tasks/records/recordMessage';
import { statusFromService } from '../../tasks/records/taskDisplay';
import type { Message } from '../../ui/Tone';
import { readSetAnalysis } from '../replies/readSetAnalysis';
import { isRetryableSetFailure, setFailureMessage } from '../replies/setFailureMessage';
import {
  hasAnalysisResult,
  isFailedSetReply,
  isRefusedSetQuery,
  isTerminalSetReply,
  setTaskStatusOf,
} from '../replies/setReplies';
import type { DesignerPhase } from '../state/designerPhase';
import type { SetDesigner } from '../state/SetDesigner';
import { STALE_ANALYSIS_MESSAGE } from '../state/setMessages';
import {
  endPendingRequest,
  isCurrentRequest,
  isForegroundRequest,
  sayWaiting,
  updatePendingRequest,
} from './currentRequest';
import { type EcommerceSetPendingRequest, LOST_REQUEST_MS } from './EcommerceSetPendingRequest';
import { showSetGenerationReply } from './wholeSetReply';
import { withAnalysis } from './withAnalysis';

const SET_POLL_INTERVAL_MS = 2_000;

export const DEFERRED_MESSAGE = '任务仍在后台处理中，结果会自动更新';

function patchLocalRecord({ localTaskId }: EcommerceSetPendingRequest, changes: Partial<GenerationTask>) {
  if (localTaskId) patchGenerationTask(localTaskId, changes);
}

/**
 * A paid task outlives a reply that was cut off, and an expired login: the next sign-in resumes it. Any other refusal
 * can come from a missing right or a service that is being updated, but could also last for good.
 */
const interruptsQuery = (error: unknown, { startedAt }: EcommerceSetPendingRequest): boolean =>
  isRetryableSetFailure(error) ||
  isLoginExpiredError(error) ||
  asPlainObject(errorPayloadOrSelf(error)).code === 'invalid_json' ||
  surroundings.now() - startedAt < LOST_REQUEST_MS;

export async function querySetTask(
  { api }: SetDesigner,
  { kind, taskId = '' }: EcommerceSetPendingRequest,
): Promise<unknown> {
  const reply = await (kind === 'analysis'
    ? api.getEcommerceSetAnalysisTask(taskId)
    : api.getEcommerceSetTask(taskId));
  if (isRefusedSetQuery(reply)) throw new ApiRequestError(Number(asPlainObject(reply).code ?? 200), reply);
  return reply;
}

export const isLastReply = ({ kind }: EcommerceSetPendingRequest, reply: unknown): boolean =>
  isTerminalSetReply(reply) || (kind === 'analysis' && hasAnalysisResult(reply));

/** The status line is about the current request. What became of a parked analysis stands above it. */
function sayEnd(
  designer: SetDesigner,
  request: EcommerceSetPendingRequest,
  message: Message,
  phase: DesignerPhase,
): void {
  const isCurrent = isCurrentRequest(designer.state, request);
  endPendingRequest(designer, request);
  if (request.kind === 'analysis') announce(`商品套图：${message.text}`);
  if (!isCurrent) designer.set({ analysisNotice: { ...message, isAnnounced: true } });
  else if (isForegroundRequest(designer.state, request)) designer.say(message, phase);
}

/** `failure` is a thrown error or a failed reply. */
export function failSetRequest(designer: SetDesigner, request: EcommerceSetPendingRequest, failure: unknown) {
  const isAnalysis = request.kind === 'analysis';
  const { state } = designer;
  const isCurrent = isCurrentRequest(state, request);
  const said = setFailureMessage(failure);
  const message = isCurrent ? said : { ...said, text: `${imageSetModeLabel(request.mode)}：${said.text}` };
  if (isAnalysis && isCurrent && state.isStale && request.mode === state.mode)
    designer.set({ analysisId: '', isStale: false });
  sayEnd(designer, request, message, isAnalysis ? 'analysis_failed' : 'generation_failed');
  patchLocalRecord(request, { status: '失败', progress: 100, ...asRecorded(message) });
  // The service may have refunded it.
  announceQuotaChange();
}

/** Fills the plan from the last reply of an analysis, or reports why it can't. */
export function acceptSetAnalysis(
  designer: SetDesigner,
  request: EcommerceSetPendingRequest,
  reply: unknown,
) {
  if (isFailedSetReply(reply)) return failSetRequest(designer, request, reply);
  try {
    const changes = withAnalysis(designer.state, request, readSetAnalysis(reply, request));
    const isShown = request.mode === designer.state.mode;
    if (isShown) designer.analysedAt = surroundings.now();
    const kind = imageSetModeLabel(request.mode);
    if (typeof changes === 'string') {
      const text = `分析成功，但${changes}，未填入${kind}`;
      return sayEnd(designer, request, { text, tone: 'warning' }, 'analysis_success');
    }
    // Not an edit: an order that is just being priced goes on. It also puts the paid prompts into the stored draft.
    if (isShown) designer.unfilled = designer.isAwaited() ? null : designer.state;
    designer.set(changes);
    const isExpected = isShown && isCurrentRequest(designer.state, request);
    const isStale = isExpected && designer.state.isStale;
    const text = isExpected ? '分析成功' : `分析成功，提示词已填入${kind}`;
    const message: Message = { text: isStale ? STALE_ANALYSIS_MESSAGE : text, tone: 'success' };
    sayEnd(designer, request, message, isStale ? 'idle' : 'analysis_success');
  } catch (error) {
    failSetRequest(designer, request, error);
  }
}

function showProgress(designer: SetDesigner, request: EcommerceSetPendingRequest, reply: unknown): void {
  updatePendingRequest(designer, request, { status: 'polling' });
  const status = statusFromService(setTaskStatusOf(reply));
  patchLocalRecord(request, { taskId: request.taskId, status, progress: 65, message: '整套任务查询中' });
  if (request.kind === 'analysis') sayWaiting(designer, request, '分析中，任务仍在后台处理中');
  else showSetGenerationReply(designer, request, reply);
}

function showInterruption(designer: SetDesigner, request: EcommerceSetPendingRequest): void {
  updatePendingRequest(designer, request, { status: 'query_interrupted' });
  patchLocalRecord(request, { status: '生成中', message: '正在恢复连接' });
  sayWaiting(designer, request, '任务仍在后台处理中，查询暂时中断，正在使用原任务恢复。');
}

/**
 * Polls a request with a task id, at least once, and settles it. At its deadline the request is deferred. A newer
 * poll, a stopped wait or a closed page ends this one without a trace.
 */
export async function pollSetTask(designer: SetDesigner, started: EcommerceSetPendingRequest): Promise<void> {
  const isCurrent = designer.beginPoll();
  const request = updatePendingRequest(designer, started, { status: 'polling' });
  const timeLeft = () => request.deadlineAt - surroundings.now();
  do {
    try {
      const reply = await querySetTask(designer, request);
      if (!isCurrent()) return;
      if (!isLastReply(request, reply)) showProgress(designer, request, reply);
      else if (request.kind === 'analysis') return acceptSetAnalysis(designer, request, reply);
      else return showSetGenerationReply(designer, request, reply);
    } catch (error) {
      if (!isCurrent()) return;
      if (!interruptsQuery(error, request)) return failSetRequest(designer, request, error);
      showInterruption(designer, request);
    }
    if (timeLeft() > 0) await wait(Math.min(SET_POLL_INTERVAL_MS, timeLeft()));
    if (!isCurrent()) return;
  } while (timeLeft() > 0);
  updatePendingRequest(designer, request, { status: 'deferred' });
  patchLocalRecord(request, { status: '等待结果', message: '已停止前台等待，服务端任务仍在处理' });
  sayWaiting(designer, request, DEFERRED_MESSAGE);
}

/** Doesn't cancel the task. It is resumed a few seconds later, like any deferred request. */
export function stopForegroundWait(designer: SetDesigner): void {
  designer.endPoll();
  const { pending } = designer.state;
  if (!pending) return;
  // Its reply may take minutes more, and finds the request where the next order parks it.
  designer.releaseGuard(pending.clientRequestId);
  updatePendingRequest(designer, pending, { status: 'deferred' });
  sayWaiting(designer, pending, '已停止前台等待，任务仍在后台处理中');
}
