import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { errorPayloadOrSelf } from '../../../contracts/errors/errorPayload';
import { isLoginExpiredError } from '../../../contracts/errors/loginExpiry';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import { asPlainObject, isSameJson } from '../../../contracts/values/records';
import { announceQuotaChange } from '../../api/quotaChange';
import { announce } from '../../base/announce';
import { surroundings } from '../../base/surroundings';
import { wait } from '../../base/wait';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { patchGenerationTask } from '../../tasks/records/generationTaskStore';
import { asRecorded } from '../../tasks/records/recordMessage';
import { statusFromService } from '../../tasks/records/taskDisplay';
import { readSetAnalysis } from '../replies/readSetAnalysis';
import { isRetryableSetFailure, setFailureMessage } from '../replies/setFailureMessage';
import {
  hasAnalysisResult,
  isFailedSetReply,
  isRefusedSetQuery,
  isTerminalSetReply,
  setTaskStatusOf,
} from '../replies/setReplies';
import { withModeAndCount } from '../state/modePlans';
import type { SetDesigner } from '../state/SetDesigner';
import { differsFromAnalysis, photosOf } from '../state/setDraft';
import { STALE_ANALYSIS_MESSAGE } from '../state/setMessages';
import { endPendingRequest, isForegroundRequest, sayWaiting, updatePendingRequest } from './currentRequest';
import { type EcommerceSetPendingRequest, LOST_REQUEST_MS } from './EcommerceSetPendingRequest';
import { showSetGenerationReply } from './wholeSetReply';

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

/** `failure` is a thrown error or a failed reply. */
export function failSetRequest(designer: SetDesigner, request: EcommerceSetPendingRequest, failure: unknown) {
  const isAnalysis = request.kind === 'analysis';
  const message = setFailureMessage(failure);
  endPendingRequest(designer, request);
  if (isAnalysis && designer.state.isStale) designer.set({ analysisId: '', isStale: false });
  if (isForegroundRequest(designer.state, request)) {
    designer.say(message, isAnalysis ? 'analysis_failed' : 'generation_failed');
  }
  patchLocalRecord(request, { status: '失败', progress: 100, ...asRecorded(message) });
  if (isAnalysis) announce(`商品套图：${message.text}`);
  // The service may have refunded it.
  announceQuotaChange();
}

/** What the user has written into a row while its analysis ran stays there. */
function withWrittenPrompts(
  { prompts = [] }: EcommerceSetPendingRequest,
  rows: readonly EcommerceSetItem[],
  items: readonly EcommerceSetItem[],
): EcommerceSetItem[] {
  const isWritten = ({ index, prompt }: EcommerceSetItem) => {
    const before = prompts[index - 1];
    return prompt.trim() !== '' && before !== undefined && prompt.trim() !== before.trim();
  };
  const written = rows.filter(isWritten);
  return items.map((item) => {
    const own = written.find(({ index }) => index === item.index);
    return own ? { ...item, prompt: own.prompt } : item;
  });
}

/** Fills the plan from the last reply of an analysis, or reports why it can't. */
export function acceptSetAnalysis(
  designer: SetDesigner,
  request: EcommerceSetPendingRequest,
  reply: unknown,
) {
  if (isFailedSetReply(reply)) return failSetRequest(designer, request, reply);
  try {
    const { analysis_id: analysisId, items } = readSetAnalysis(reply, request);
    designer.analysedAt = surroundings.now();
    const { state } = designer;
    const { photos = photosOf(state.references), notes = state.notes } = request;
    const analysedFor = { photos, notes };
    const isStale = differsFromAnalysis(state, analysedFor);
    const line = isStale ? STALE_ANALYSIS_MESSAGE : '分析成功';
    const plan = withModeAndCount(state, request.mode, request.imageCount);
    const isOfOtherPhotos = plan.analysisId !== '' && !isSameJson(plan.analysedFor?.photos, photos);
    designer.edit({
      ...plan,
      ratio: request.outputRatio,
      analysisId,
      analysisPrompts: {
        ...plan.analysisPrompts,
        ...Object.fromEntries(items.map(({ index, prompt }) => [index, prompt])),
      },
      items: withWrittenPrompts(request, plan.items, items),
      // With more images, they would describe another product.
      hiddenItems: isOfOtherPhotos ? [] : plan.hiddenItems,
      analysedFor,
      isStale,
      phase: isStale ? 'idle' : 'analysis_success',
      statusLine: line,
    });
    // Only now: the change above has put the paid prompts into the stored draft.
    endPendingRequest(designer, request);
    announce(`商品套图：${line}`);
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
  updatePendingRequest(designer, pending, { status: 'deferred' });
  sayWaiting(designer, pending, '已停止前台等待，任务仍在后台处理中');
}
