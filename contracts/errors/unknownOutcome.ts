import { recordText } from '../values/fieldText';
import { asPlainObject, record } from '../values/records';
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

/**
 * Whether a failed submission may have been accepted, and charged, all the same. `mayHaveBeenSent` is true
 * from the moment in which the request was handed to the transport.
 */
export function isUnknownSubmitOutcome(error: unknown, mayHaveBeenSent = false): boolean {
  const failure = record(error);
  if (!failure) return false;
  const { status, payload } = failure;
  if (isLegacyOutcomeUnknown(payload)) return true;
  if (!mayHaveBeenSent) return false;
  if (namesTask(payload) || asPlainObject(payload).code === 'invalid_json') return true;
  if (typeof status !== 'number') return false;
  if (status >= 200 && status < 300) return !isPlainRefusal(payload);
  // A gateway can send these, or a redirect, after the service has accepted the request.
  if (status === 425 || status === 429) return !isPlainRefusal(payload);
  return status < 400 || status === 408 || status >= 500;
}

const replyLevels = (payload: unknown) => [
  asPlainObject(payload),
  asPlainObject(asPlainObject(payload).data),
];

const namesTask = (payload: unknown): boolean =>
  replyLevels(payload).some((level) => recordText(level, ['task_id', 'taskId']) !== '');

/** An answered refusal that says for certain that nothing was accepted. */
function isPlainRefusal(payload: unknown): boolean {
  if (replyLevels(payload).some(({ allowed, charged }) => allowed === false && charged === false))
    return true;
  const code = Number(recordText(payload, ['code']));
  return code >= 400 && code <= 499 && ![408, 425, 429].includes(code);
}
