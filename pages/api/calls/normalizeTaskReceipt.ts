import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { isRunningStatus } from '../../../contracts/errors/taskStatusWords';
import { contentFieldText, isNonBlankText, recordText } from '../../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord, record } from '../../../contracts/values/records';
import { TASK_MESSAGE_FIELDS, TASK_STATUS_CODE_FIELDS, TASK_STATUS_FIELDS } from '../taskReply';
import { unwrapEnvelope } from '../transport/requestJson';

const SUCCESS_WORDS = ['2', 'success', 'succeeded', 'done', 'complete', 'completed', '已完成', '生成成功'];
const OTHER_END_WORDS = [
  ...['3', '4', '-1', 'failed', 'cancelled', 'canceled', 'expired', 'timeout', 'timed_out'],
  ...['timeout_refunded', 'submission_unknown', 'unknown'],
];
/** Statuses of a task whose state the service doesn't know: neither running nor finished. */
const UNKNOWN_WORDS = ['unknown', 'submission_unknown'];

/** Fields in which the outer reply overrides its `data`. */
const OUTER_FIELDS = [
  'task_id',
  'taskId',
  'client_request_id',
  'clientRequestId',
  'query_path',
  'business_mode',
  'workspace',
  'output_count',
  'allowed',
  'success',
  'charged',
  'terminal',
  'retryable',
  'retry_after_seconds',
  'manual_reconcile_required',
];

const POINT_FIELDS = [
  ['charged_points', 'chargedPoints'],
  ['actual_points', 'actualPoints'],
  ['estimated_points', 'estimatedPoints'],
] as const;

const pick = (source: PlainRecord, fields: readonly string[]): PlainRecord =>
  Object.fromEntries(
    fields.filter((field) => Object.hasOwn(source, field)).map((field) => [field, source[field]]),
  );

/** The task's record without its envelope, which may hold the task's id beside it. */
export function flatReply(reply: unknown): unknown {
  const result = unwrapEnvelope(reply);
  return record(result) ? { ...record(result), ...pick(asPlainObject(reply), OUTER_FIELDS) } : result;
}

const statusWord = (source: PlainRecord, fields: readonly string[]): string =>
  recordText(source, fields).toLowerCase();

/**
 * Flattens a legacy task reply. A self-contradicting reply throws with status 200: the task may exist, so callers keep
 * polling.
 */
export function normalizeTaskReceipt(reply: unknown, mode: 'submit' | 'query' = 'submit'): unknown {
  const unwrapped = unwrapEnvelope(reply);
  const outer = record(reply);
  const result = record(unwrapped);
  if (!outer || !result) return unwrapped;
  const inner = record(outer.data) ?? result;
  const receipt = flatReceipt(outer, inner, result, mode);
  if (receipt) return receipt;
  throw new ApiRequestError(200, reply);
}

/** Null when the two levels of the reply contradict each other or themselves. */
function flatReceipt(
  outer: PlainRecord,
  inner: PlainRecord,
  result: PlainRecord,
  mode: 'submit' | 'query',
): PlainRecord | null {
  const isQuery = mode === 'query';
  const levels = [outer, inner];
  const innerStatus = statusWord(inner, TASK_STATUS_FIELDS);
  const outerStatus = countedOuterStatus(outer);
  const status = innerStatus || outerStatus;
  const isSuccess = SUCCESS_WORDS.includes(status);
  const isOpen = levels.some(({ terminal }) => terminal === false);
  const isDenied = outer.success === false || outer.allowed === false;

  if (isQuery && !agreesOnLostRequest(outer, inner)) return null;
  if (isDenied && (status === '' || isSuccess)) return null;
  if (isOpen && !isRunningStatus(status) && !UNKNOWN_WORDS.includes(status)) return null;
  if (!namesOne(levels, ['task_id', 'taskId'])) return null;
  if (!namesOne(levels, ['client_request_id', 'clientRequestId'])) return null;
  const ends = levels.map(({ terminal }) => terminal).filter((terminal) => typeof terminal === 'boolean');
  if (new Set(ends).size > 1) return null;

  const receipt = { ...result, ...pick(outer, OUTER_FIELDS) };
  for (const names of POINT_FIELDS) {
    const own = pick(outer, names);
    const amounts = Object.values(own);
    if (new Set(amounts).size > 1) return null;
    if (amounts.length === 0) continue;
    for (const name of names) delete receipt[name];
    Object.assign(receipt, own);
  }
  if (isQuery && status === 'timeout_refunded') {
    const isFree = /^0(?:\.00?)?$/.test(contentFieldText(receipt.charged_points));
    if (!isFree || !ends.includes(true)) return null;
  }
  if (innerStatus === '' && outerStatus !== '') receipt.status = outer.status;
  const saysMore = recordText(receipt, [...TASK_MESSAGE_FIELDS, ...TASK_STATUS_CODE_FIELDS]) !== '';
  return isQuery && isOpen && !isRunningStatus(status) && saysMore ? null : receipt;
}

/** The outer `status` may be the envelope's; it counts as the task's only together with `terminal`. */
function countedOuterStatus(outer: PlainRecord): string {
  const status = statusWord(outer, ['status']);
  const isTaskWord =
    isRunningStatus(status) || SUCCESS_WORDS.includes(status) || OTHER_END_WORDS.includes(status);
  return typeof outer.terminal === 'boolean' && isTaskWord ? status : '';
}

const LOST_REQUEST_FIELDS = [
  'status',
  'requires_support',
  'can_resubmit',
  'charged',
  'charged_points',
  'retry_after_seconds',
];

/** For a queued request with unknown outcome, both levels must agree on its state and charge. */
function agreesOnLostRequest(outer: PlainRecord, inner: PlainRecord): boolean {
  const isQueued = recordText({ id: outer.task_id ?? inner.task_id }, ['id']).startsWith('imageq_');
  const isLost = [outer, inner].some(
    (level) => statusWord(level, TASK_STATUS_FIELDS) === 'submission_unknown',
  );
  if (!isQueued || !isLost) return true;
  return LOST_REQUEST_FIELDS.every(
    (field) => !Object.hasOwn(outer, field) || !Object.hasOwn(inner, field) || outer[field] === inner[field],
  );
}

/** All ids given anywhere are the same one. */
function namesOne(levels: readonly PlainRecord[], fields: readonly string[]): boolean {
  const ids = levels.flatMap((level) => fields.map((field) => level[field]));
  return new Set(ids.filter(isNonBlankText)).size <= 1;
}
