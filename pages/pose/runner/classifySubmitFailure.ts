/*
 * Decides what a failed submission means: whether the service may have accepted the request, and
 * what the user is told. The verdict rests on whether it was sent, then on the status and the
 * error code, and whatever isn't clearly a refusal counts as uncertain. The readers of reply
 * fields look at the top level and at `data`, and also serve the checks that tie a reply to one
 * request, task and model.
 */
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { isServiceRefusal, wasNeverSent } from '../../../contracts/errors/unknownOutcome';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { isLegacyTaskId } from '../../tasks/pose-receipts/legacyJournal';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { asRecorded } from '../../tasks/records/recordMessage';
import type { MessageReason } from '../../ui/Tone';

interface SubmitFailureVerdict {
  /** The request may have been accepted: it is looked up and never sent again. */
  uncertain: boolean;
  message: string;
  /** Of the message. */
  reason?: MessageReason;
}

const ECHOED_FIELDS =
  'task_id taskId client_request_id clientRequestId model model_id status query_path charged_points'.split(
    ' ',
  );

const levelsOf = (reply: unknown): [PlainRecord, PlainRecord] => [
  asPlainObject(reply),
  asPlainObject(asPlainObject(reply).data),
];

/** The values that a reply gives for these fields, at the top and then in `data`. */
export const receiptValues = (reply: unknown, ...fields: string[]): unknown[] =>
  levelsOf(reply)
    .flatMap((level) => fields.map((field) => level[field]))
    .filter((value) => value != null);

const textsOf = (reply: unknown, ...fields: string[]): string[] =>
  receiptValues(reply, ...fields).filter(
    (value): value is string => typeof value === 'string' && value.trim() !== '',
  );

/**
 * Other kinds of error carry no payload, so the readers below find no fields in them, an empty
 * code and status 0.
 */
const payloadOf = (error: unknown): unknown => (error instanceof ApiRequestError ? error.payload : undefined);

export const errorStatusOf = (error: unknown): number =>
  error instanceof ApiRequestError ? error.status : 0;

/**
 * The order is `error_code`, then `code` at the top level, then the same two in `data`; blank
 * texts are passed over.
 */
export const errorCodeOf = (error: unknown): string =>
  textsOf(payloadOf(error), 'error_code', 'code')[0] ?? '';

/** Whether a reply names a legacy task of the record's model, wherever it names one. */
export const isLegacyProtocol = (reply: unknown, taskId: string, task: GenerationTask): boolean =>
  isLegacyTaskId(taskId) &&
  receiptValues(reply, 'model_id', 'model').every((model) => model === task.selectedClientModel) &&
  receiptValues(reply, 'query_path').every(
    (path) => path === `/client/generation/tasks/${encodeURIComponent(taskId)}`,
  );

/** The task id that a failed submission names for this very request; else the empty text. */
export function taskIdFromFailureReceipt(error: unknown, task: GenerationTask): string {
  const payload = payloadOf(error);
  const [taskId = '', ...others] = textsOf(payload, 'task_id', 'taskId');
  const requestIds = textsOf(payload, 'client_request_id', 'clientRequestId');
  // All mentions must agree, on both levels and in both spellings. A missing model or query path
  // is accepted, since `every` holds for an empty list, but a missing request id is not: the task
  // could then belong to another request.
  const isOwn =
    taskId === taskId.trim() &&
    others.every((other) => other === taskId) &&
    requestIds.length > 0 &&
    requestIds.every((id) => id === task.id) &&
    isLegacyProtocol(payload, taskId, task);
  return isOwn ? taskId : '';
}

/** The identifying fields of a failure, kept in the record for support. */
export function receiptEcho(error: unknown): string | undefined {
  // A top-level status of 502 and a `task_id` of "t1" inside `data` give
  // {"status":502,"data.task_id":"t1"}. The prefix keeps the levels from overwriting each other,
  // and values other than strings and numbers are dropped.
  const entries = levelsOf(payloadOf(error)).flatMap((level, depth) =>
    ECHOED_FIELDS.filter((field) => ['string', 'number'].includes(typeof level[field])).map((field) => [
      depth === 0 ? field : `data.${field}`,
      level[field],
    ]),
  );
  return entries.length > 0 ? JSON.stringify(Object.fromEntries(entries)) : undefined;
}

export function classifySubmitFailure(
  error: unknown,
  sent: boolean,
  requestId: string,
): SubmitFailureVerdict {
  // Nothing has left the page, so the request can't have been accepted, whatever the error says.
  if (!sent) return { uncertain: false, message: '提交前检查失败，请检查素材或参数' };
  const said = asRecorded(failureMessage(error));
  if (wasNeverSent(error)) return { uncertain: false, ...said };
  const status = errorStatusOf(error);
  const code = errorCodeOf(error).toLowerCase();
  const isSignedOut = status === 401 || status === 403;
  // 408, 425 and 429 don't settle what became of the request, so they stay uncertain. 200 is
  // included because a refusal can come in the body of a successful response.
  const isFinalStatus =
    status === 200 || (status >= 400 && status < 500 && ![408, 425, 429].includes(status));
  // The status alone proves nothing: the error must also be a refusal of this very request. A 400
  // that isn't one falls through and is looked up.
  if (isFinalStatus && isServiceRefusal(error, requestId) && code !== 'invalid_json') {
    // Comes before the check for 409, so that a lack of points isn't reported as a changed quote.
    if (said.reason === 'points') return { uncertain: false, ...said };
    if (status === 409) return { uncertain: false, message: '报价或参数已变化，请重新检查后提交' };
    return {
      uncertain: false,
      message: isSignedOut ? '登录已失效或无权限，请重新登录' : '提交被拒绝，请检查模型、素材或余额',
      reason: said.reason,
    };
  }
  // From here on the verdict is uncertain in each case, and status and code choose only the
  // wording. A 503 gives the server message, status 0 the network one, and a 429 the last.
  if (code === 'request_timeout') return { uncertain: true, message: '提交超时，系统正在查询原任务' };
  if (status >= 500 || code === 'invalid_json')
    return { uncertain: true, message: '服务器响应异常，系统正在查询原任务' };
  return {
    uncertain: true,
    message: status === 0 ? '网络中断，系统正在查询原任务' : '提交回执异常，系统正在查询原任务',
  };
}
