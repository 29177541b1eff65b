/*
 * Asks the service about a task at intervals until a reply shows an outcome, and holds the checks
 * on stored records and replies that go with such queries. `pollLimits` turns loose options into
 * whole, bounded numbers, on which both the polling loop and `imageTaskPollOptions` build. The
 * loop keeps its counters in local variables, so two pollings share no state here. The later
 * functions read their input as unknown data: a record that contradicts itself is refused with a
 * `UserRefusal`, while a reply with a doubtful charge merely yields no amount.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import {
  isTaskQueryRecoveryError,
  isTransientRequestError,
  TaskQueryRecoveryError,
  taskQueryInterruptedMessage,
} from '../../../contracts/errors/unknownOutcome';
import { GENERATION_V2_QUERY_PATH_TEMPLATE } from '../../../contracts/generation-v2/generationV2Paths';
import { contentFieldText } from '../../../contracts/values/fieldText';
import { asPlainObject, record } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { isSubmissionUnknownReceipt, taskStatusFromResponse } from '../../api/taskReply';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { surroundings } from '../../base/surroundings';
import { wait } from '../../base/wait';
import type { GenerationTask } from '../records/GenerationTask';
import { IMAGE_PROGRESS_WINDOW_MS } from '../records/simulatedProgress';

export interface PollOptions {
  firstDelayMs?: number;
  intervalMs?: number;
  maxAttempts?: number;
  /** How many consecutive transient errors are tolerated. */
  maxConsecutiveErrors?: number;
  generationRoute?: 'v2';
  generationModel?: string;
  /** The request id: a reply that puts this request under manual review ends the polling. */
  reviewClientRequestId?: string;
  /**
   * Called before it is decided whether polling goes on, so it also hears of the error that ends
   * it.
   */
  onTransientError?: (error: unknown, failures: number, budget: number) => void;
  /** Report running out of attempts as a timeout rather than as an interruption. */
  failOnTimeout?: boolean;
  timeoutMessage?: string;
}

const NETWORK_ERROR_GRACE_MS = 5 * 60_000;

const whole = (value: number | undefined, fallback: number, least: number): number =>
  Math.max(least, Math.round(value ?? fallback));

/**
 * The default error budget follows the interval, so the grace time stays the same: 300,000 ms
 * allow 100 errors at 3,000 ms, and 600 at the least interval of 500 ms.
 */
function pollLimits(options: PollOptions) {
  const firstDelay = whole(options.firstDelayMs, 800, 0);
  const interval = whole(options.intervalMs, 3_000, 500);
  return {
    firstDelay,
    interval,
    attempts: whole(options.maxAttempts, 200, 1),
    errorBudget: whole(options.maxConsecutiveErrors, Math.ceil(NETWORK_ERROR_GRACE_MS / interval), 1),
  };
}

export const pollTimeoutMessage = (plannedMs: number): string =>
  `生成任务等待超过${Math.max(1, Math.ceil(plannedMs / 60_000))}分钟仍未返回结果，请稍后重试`;

/**
 * Polls a task until it has an outcome and returns that reply. Any other end throws `TaskQueryRecoveryError`: the
 * task keeps running at the service, is queried again later, and is never resent.
 */
export async function pollTaskStatus(
  api: Pick<ApiClient, 'queryTask'>,
  taskId: string,
  onUpdate: (reply: unknown, attempt: number) => void,
  options: PollOptions = {},
): Promise<unknown> {
  const { firstDelay, interval, attempts, errorBudget } = pollLimits(options);
  const { generationRoute, generationModel, reviewClientRequestId } = options;
  const isCurrent = makeScopeGuard();
  // Runs on both sides of each wait and after each query, failed or answered, so a reply that
  // arrives after a change of account never reaches `onUpdate`.
  const checkAccount = () => {
    if (!isCurrent()) throw new TaskQueryRecoveryError(taskId, '登录状态已变化');
  };
  // The first attempt waits `firstDelay` instead of an interval. The defaults give 800 + 199 ×
  // 3,000 = 597,800 ms, which the timeout message rounds up to 10 minutes.
  const planned = firstDelay + (attempts - 1) * interval;
  const deadline = surroundings.now() + planned;
  let failures = 0;
  let hasAnswered = false;
  let lastError: unknown;

  for (let attempt = 1; attempt <= attempts; attempt += 1) {
    checkAccount();
    await wait(attempt === 1 ? firstDelay : interval);
    checkAccount();
    // Time spent in queries counts too, so slow replies can end the polling before the attempts
    // are used up. The first attempt is exempt: the task is queried once even if the wait took far
    // too long.
    if (attempt > 1 && surroundings.now() >= deadline) break;
    let reply: unknown;
    try {
      reply = await api.queryTask(taskId, generationRoute, generationModel);
    } catch (error) {
      checkAccount();
      if (isTaskQueryRecoveryError(error)) throw error;
      lastError = error;
      failures += 1;
      options.onTransientError?.(error, failures, errorBudget);
      // With a budget of 100, 99 transient errors in a row are passed over and the 100th ends the
      // polling. An error of another kind ends it at once.
      if (isTransientRequestError(error) && failures < errorBudget) continue;
      throw new TaskQueryRecoveryError(taskId, taskQueryInterruptedMessage(error));
    }
    checkAccount();
    failures = 0;
    hasAnswered = true;
    // This receipt is returned without a call of `onUpdate`, so the caller has to recognise it in
    // the returned reply.
    const mayBeLost = !generationRoute && reviewClientRequestId;
    if (mayBeLost && isSubmissionUnknownReceipt(reply, taskId, reviewClientRequestId)) return reply;
    onUpdate(reply, attempt);
    const status = taskStatusFromResponse(reply);
    // A failed task is returned like a finished one, not thrown; the caller must read the status.
    if (isTaskFailed(status) || isTaskDone(status)) return reply;
  }
  // When no query was answered, the last error explains the end, even with `failOnTimeout` set.
  if (!hasAnswered && lastError)
    throw new TaskQueryRecoveryError(taskId, taskQueryInterruptedMessage(lastError));
  const { failOnTimeout, timeoutMessage = pollTimeoutMessage(planned) } = options;
  throw new TaskQueryRecoveryError(taskId, failOnTimeout ? timeoutMessage : undefined);
}

/** Images are polled for twenty minutes, and network errors are tolerated for that whole time. */
export function imageTaskPollOptions(options: PollOptions = {}): PollOptions {
  const { firstDelay, interval } = pollLimits(options);
  // The added attempt is the first one, which comes after `firstDelay`. With a window of 1,200,000
  // ms and the default delays, 1,199,200 / 3,000 rounds up to 400, so 401 attempts.
  const attempts = Math.ceil(Math.max(0, IMAGE_PROGRESS_WINDOW_MS - firstDelay) / interval) + 1;
  const errors = Math.ceil(IMAGE_PROGRESS_WINDOW_MS / interval);
  // The order matters: a caller's `timeoutMessage` replaces the one above the spread, but the
  // fields below it win over the caller's, whose limits can only raise the computed ones.
  return {
    timeoutMessage: '处理超时，结果将自动更新',
    ...options,
    firstDelayMs: firstDelay,
    intervalMs: interval,
    maxAttempts: Math.max(options.maxAttempts ?? 0, attempts),
    maxConsecutiveErrors: Math.max(options.maxConsecutiveErrors ?? 0, errors),
    failOnTimeout: true,
  };
}

type DedicatedModel = 'image_gpt_2_5' | 'video_minimax_h3';

/** The model of a record whose tasks have a route of their own; every place that names one must agree. */
export function assertTaskModelIdentity(task: unknown): DedicatedModel | undefined {
  const { selectedClientModel, regenerateRequest, model_id, model } = asPlainObject(task);
  const body = asPlainObject(asPlainObject(regenerateRequest).payload);
  // Other model names are dropped here, so they neither count as a conflict nor appear in the
  // result.
  const named = [selectedClientModel, body.model, body.model_id, model_id, model].filter(
    (value): value is DedicatedModel => value === 'image_gpt_2_5' || value === 'video_minimax_h3',
  );
  if (new Set(named).size > 1) throw new UserRefusal('任务模型记录不一致，请刷新历史记录后重试');
  return named[0];
}

/** The query route of a stored task or receipt; nothing means the legacy route. */
export function resolveTaskQueryRoute(taskId: string, task: unknown): 'v2' | undefined {
  const { generationRoute, generationQueryPath, query_path } = asPlainObject(task);
  const refuse = (reason: string) => new UserRefusal(`任务查询地址${reason}，请刷新历史记录后重试`);
  if (generationRoute && generationRoute !== 'v2') throw refuse('不受支持');
  if (query_path && generationQueryPath && query_path !== generationQueryPath) throw refuse('不一致');
  const route = generationRoute ? 'v2' : undefined;
  const path = query_path || generationQueryPath;
  if (!path) return route;
  // The path has to name this very task. Encoding keeps an id such as `a/b` within one path
  // segment, and leaves no `$` that `replace` would read as a pattern.
  const id = encodeURIComponent(taskId);
  if (path === GENERATION_V2_QUERY_PATH_TEMPLATE.replace('{task_id}', id)) return 'v2';
  // A legacy path beside a stored v2 route is a contradiction and falls through to the refusal.
  if (path === `/client/generation/tasks/${id}` && !route) return undefined;
  throw refuse('不匹配');
}

/**
 * A task's charge from a reply. Nothing when the reply is for another task; an empty record when it has no amount
 * or conflicting ones.
 */
export function settlementPointsFromResponse(
  reply: unknown,
  task: Pick<GenerationTask, 'id' | 'taskId'>,
): { points?: string } | undefined {
  const top = record(reply);
  if (!top || !task.taskId) return undefined;
  const levels = [record(top.data) ?? top, top];
  const given = (field: string) => levels.map((level) => level[field]).filter((value) => value != null);
  const taskIds = given('task_id');
  // At least one `task_id` is required, and one that differs on either level rules the reply out.
  // `client_request_id` may be absent, but must match where it is given.
  const isSame =
    taskIds.length > 0 &&
    taskIds.every((id) => id === task.taskId) &&
    given('client_request_id').every((id) => id === task.id);
  if (!isSame) return undefined;
  const amounts = [...given('actual_points'), ...given('charged_points')].map(amountOf);
  // Without amounts `points` is NaN, which fails the comparison and gives `{}`. Amounts of 3 and
  // "3" agree and give "3"; 2 and 3 give `{}`.
  const [points = Number.NaN] = amounts;
  return points >= 0 && amounts.every((amount) => amount === points) ? { points: String(points) } : {};
}

function amountOf(value: unknown): number {
  // Empty text must not reach `Number`, which would turn it into 0 and make the task look free.
  const text = contentFieldText(value);
  return text && Number.isFinite(Number(text)) ? Number(text) : Number.NaN;
}
