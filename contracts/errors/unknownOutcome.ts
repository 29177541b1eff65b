import { recordText } from '../values/fieldText';
import { asPlainObject, recordsIn } from '../values/records';
import { WordedError } from './WordedError';

/**
 * Classifies failures. An accepted request is charged, so one that may have been accepted is never marked failed: it is
 * kept and looked up.
 */

export const SUBMISSION_UNCONFIRMED_MESSAGE = '提交结果尚未确认，正在查询原任务，请勿重复提交';

const QUERY_INTERRUPTED_MESSAGE = '任务查询暂时中断，系统会继续查询原任务，不会重新生成。';
const QUERY_NEEDS_LOGIN_MESSAGE = '查询授权已失效。重新登录原账号后，系统会继续查询原任务。';

const TASK_QUERY_RECOVERY_CODE = 'task_query_recovery_required';

/** Polling stopped without an outcome. The task continues on the service and is queried again later. */
export class TaskQueryRecoveryError extends WordedError {
  override readonly name = 'TaskQueryRecoveryError';
  readonly code = TASK_QUERY_RECOVERY_CODE;
  /** Empty while the service has not named the task yet. */
  readonly taskId: string;

  constructor(taskId: string, message = QUERY_INTERRUPTED_MESSAGE) {
    super(message, { reason: 'unconfirmed' });
    this.taskId = taskId;
  }
}

export const isTaskQueryRecoveryError = (value: unknown): boolean =>
  asPlainObject(value).code === TASK_QUERY_RECOVERY_CODE;

export function taskQueryInterruptedMessage(error: unknown): string {
  const status = Number(asPlainObject(error).status);
  return status === 401 || status === 403 ? QUERY_NEEDS_LOGIN_MESSAGE : QUERY_INTERRUPTED_MESSAGE;
}

const TRANSIENT_STATUSES = [408, 425, 429, 500, 502, 503, 504];

/** Whether a retry may succeed. A cancelled call is never retried. */
export function isTransientRequestError(error: unknown): boolean {
  const { name, status, payload, message } = asPlainObject(error);
  if (name === 'AbortError' || asPlainObject(payload).code === 'request_aborted') return false;
  if (TRANSIENT_STATUSES.includes(Number(status)) || status === 0 || name === 'TimeoutError') return true;
  return name === 'TypeError' && /fetch|network/i.test(String(message));
}

const UNSENT_CODES: readonly unknown[] = ['records-not-saved', 'not-connected'];

/** The host reports that the request never left this computer. */
export const wasNeverSent = (error: unknown): boolean =>
  UNSENT_CODES.includes(asPlainObject(asPlainObject(error).payload).code);

/** The service reports that it doesn't know the outcome of a submission. */
export function isLegacyOutcomeUnknown(payload: unknown): boolean {
  const reply = asPlainObject(payload);
  return (reply.error_code || reply.code) === 'LEGACY_UPSTREAM_OUTCOME_UNKNOWN' && reply.terminal === false;
}

/** The reply itself and what it wraps. */
const replyLevels = (payload: unknown) => [
  asPlainObject(payload),
  asPlainObject(asPlainObject(payload).data),
];

/** Whether a reply names another request than this one. Most name none. */
export const isForOtherRequest = (reply: unknown, requestId: string): boolean =>
  replyLevels(reply).some((level) => {
    const named = recordText(level, ['client_request_id', 'clientRequestId']);
    return named !== '' && requestId !== '' && named !== requestId;
  });

const namesTask = (payload: unknown): boolean =>
  replyLevels(payload).some((level) => recordText(level, ['task_id', 'taskId']) !== '');

const deniesCharge = (payload: unknown): boolean =>
  replyLevels(payload).some(({ allowed, charged }) => allowed === false && charged === false);

/**
 * Whether the service itself has answered that it refuses this request. A gateway can answer with the same statuses
 * after the service has accepted it, so anything else has to be looked up. Which statuses are final is up to the flow.
 */
export function isServiceRefusal(error: unknown, requestId = ''): boolean {
  const { status, payload } = asPlainObject(error);
  if (namesTask(payload) || isForOtherRequest(payload, requestId)) return false;
  const { detail, code } = asPlainObject(payload);
  const sentence = typeof detail === 'string' ? detail : recordText(asPlainObject(detail), ['message']);
  const namesInvalidFields = recordsIn(detail).some(({ loc }) => Array.isArray(loc));
  const isRefusingCode = status === 200 && Number(code) >= 400 && Number(code) <= 499;
  return sentence.trim() !== '' || namesInvalidFields || deniesCharge(payload) || isRefusingCode;
}

/** The service may have accepted the request before it ran out of time for an answer. */
const BUSY = [408, 425, 429];

/**
 * Whether a failed submission may have been accepted, and charged, all the same. `mayHaveBeenSent` is true
 * from the moment in which the request was handed to the transport.
 */
export function isUnknownSubmitOutcome(error: unknown, mayHaveBeenSent = false, requestId = ''): boolean {
  const { status, payload } = asPlainObject(error);
  if (isLegacyOutcomeUnknown(payload)) return true;
  // An error of the page itself has no status.
  if (!mayHaveBeenSent || typeof status !== 'number') return false;
  if (!isServiceRefusal(error, requestId)) return true;
  const answer = status === 200 ? Number(asPlainObject(payload).code) : status;
  const isFinal = answer >= 400 && answer < 500 && !BUSY.includes(answer);
  return !isFinal && !(deniesCharge(payload) && status !== 408 && status < 500);
}

/** Whether the service has answered a request that was sent, and its answer means that nothing was ordered. */
export const isFinalRefusal = (error: unknown, requestId: string): boolean =>
  typeof asPlainObject(error).status === 'number' && !isUnknownSubmitOutcome(error, true, requestId);
