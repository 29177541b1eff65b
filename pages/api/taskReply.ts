import { isTaskUnavailable } from '../../contracts/errors/describeHttpError';
import { holdsWebAddress } from '../../contracts/errors/safeUserMessage';
import {
  isReviewStatus,
  isRunningStatus,
  isTaskDone,
  isTaskFailed,
} from '../../contracts/errors/taskStatusWords';
import { httpUrlList } from '../../contracts/values/addresses';
import { contentFieldText, recordText } from '../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord, record } from '../../contracts/values/records';

/**
 * Replies about tasks come in many shapes: within `data` or not, with either way of writing names, with
 * numbers or texts. These readers never fail; what is missing reads as empty.
 */

export const TASK_STATUS_FIELDS = [
  'status',
  'state',
  'task_status',
  'taskStatus',
  'generation_status',
  'generationStatus',
  'provider_status',
  'providerStatus',
] as const;

export const TASK_STATUS_CODE_FIELDS = [
  'status_code',
  'statusCode',
  'http_status',
  'httpStatus',
  'upstream_status',
  'upstreamStatus',
  'provider_status_code',
  'providerStatusCode',
] as const;

export const TASK_MESSAGE_FIELDS = [
  'message',
  'reason',
  'msg',
  'error',
  'detail',
  'failure_reason',
  'failureReason',
  'status_message',
  'statusMessage',
  'log',
] as const;

const LIST_FIELDS = ['items', 'records', 'list', 'rows'] as const;

const isObject = (value: unknown): value is PlainRecord => typeof value === 'object' && value !== null;

export const responseRecord = (value: unknown): PlainRecord => (isObject(value) ? value : {});

/** The part of a reply that holds the answer: its `data`, if there is such a part. */
export function standardDataRecord(reply: unknown): PlainRecord {
  const { data } = responseRecord(reply);
  return isObject(data) ? data : responseRecord(reply);
}

export const nestedRecord = (source: unknown, key: string): PlainRecord =>
  asPlainObject(asPlainObject(source)[key]);

/** Like `recordText`, but a text keeps its blanks. */
export function stringFromResponse(source: unknown, fields: readonly string[]): string {
  const values = fields.map((field) => responseRecord(source)[field]);
  const value = values.find((candidate) => contentFieldText(candidate) !== '');
  return value === undefined ? '' : String(value);
}

const objectsOf = (list: readonly unknown[]): PlainRecord[] =>
  list.filter((item) => record(item)) as PlainRecord[];

/** The records of the first list among the fields; a reply that is a list itself gives its own. */
export function objectRecordsFromPayload(reply: unknown, fields: readonly string[]): PlainRecord[] {
  const data = standardDataRecord(reply);
  const lists = fields.map((field) => data[field] ?? responseRecord(reply)[field]);
  return objectsOf(lists.find(Array.isArray) ?? (Array.isArray(reply) ? reply : []));
}

export function historyItemsFromPayload(payload: unknown): PlainRecord[] {
  if (Array.isArray(payload)) return objectsOf(payload);
  const lists = [...LIST_FIELDS, 'tasks', 'history'].map((field) => responseRecord(payload)[field]);
  return objectsOf(lists.find(Array.isArray) ?? []);
}

export function taskIdFromResponse(reply: unknown): string {
  const top = responseRecord(reply);
  return (
    recordText(top, ['task_id']) ||
    recordText(standardDataRecord(reply), ['task_id', 'id']) ||
    recordText(top, ['taskId', 'id'])
  );
}

export const pointFromResponse = (reply: unknown, fields: readonly string[]): string =>
  stringFromResponse(standardDataRecord(reply), fields) || stringFromResponse(reply, fields);

/** Nothing, not 0, when no field holds a number. */
export function numericFromResponse(reply: unknown, fields: readonly string[]): number | undefined {
  const text = pointFromResponse(reply, fields);
  return text !== '' && Number.isFinite(Number(text)) ? Number(text) : undefined;
}

export const taskProgressFromResponse = (reply: unknown): number | undefined =>
  numericFromResponse(standardDataRecord(reply), ['progress', 'percent', 'percentage']);

const FAILURE_WORDS =
  /failed|error|timeout|失败|超时|取消|错误|异常|繁忙|不可用|未配置|未开通|未扣点|无结果|没有返回|拒绝/;

const isFailureMessageText = (text: string): boolean =>
  text !== '' && (isTaskFailed(text) || isTaskUnavailable(text) || FAILURE_WORDS.test(text.toLowerCase()));

/** A known status wins; an unknown one is used only when no other field reports a failure. */
export function taskStatusFromRecord(task: unknown, fallback = '生成中'): string {
  const status = recordText(task, TASK_STATUS_FIELDS);
  const tests = [isTaskUnavailable, isTaskDone, isTaskFailed, isRunningStatus, isReviewStatus];
  const isKnown = tests.some((test) => test(status));
  if (status && isKnown) return status;
  const code = recordText(task, TASK_STATUS_CODE_FIELDS);
  const isFailureCode = ['-1', '3', '4'].includes(code) || Number(code) >= 400;
  if (isFailureCode || isFailureMessageText(recordText(task, TASK_MESSAGE_FIELDS))) return '生成失败';
  return status || fallback;
}

export const taskStatusFromResponse = (reply: unknown, fallback?: string): string =>
  taskStatusFromRecord(standardDataRecord(reply), fallback);

/**
 * Whether an end says nothing about the task. Gateways word what they say of themselves like a task's failure or
 * success, with status 200, but name neither task nor request, and bring no result.
 */
export const isGatewayReply = (reply: unknown): boolean => {
  const status = taskStatusFromResponse(reply, '');
  const isNamed =
    taskIdFromResponse(reply) !== '' ||
    pointFromResponse(reply, ['client_request_id', 'clientRequestId']) !== '';
  if (isNamed || resultUrlsFromResponse(reply).length > 0) return false;
  // Each kind of task has fields of its own for its results.
  return isTaskDone(status) ? !holdsWebAddress(JSON.stringify(reply)) : isTaskFailed(status);
};

/**
 * Whether the reply is the service's final "outcome unknown" for a queued request. Polling stops after it, so every
 * field must be present and agree at both levels.
 */
export function isSubmissionUnknownReceipt(reply: unknown, taskId: string, clientRequestId: string): boolean {
  const top = record(reply);
  if (!top || !/^imageq_[\w.:-]+$/.test(taskId) || clientRequestId === '') return false;
  const levels = [top, record(top.data)].filter((level) => level !== null);
  const expected = {
    task_id: taskId,
    client_request_id: clientRequestId,
    status: 'submission_unknown',
    terminal: true,
    requires_support: true,
    can_resubmit: false,
  };
  return Object.entries(expected).every(([field, value]) => {
    const held = levels.filter((level) => field in level);
    return held.length > 0 && held.every((level) => level[field] === value);
  });
}

const RESULT_LIST_FIELDS = ['result_urls', 'image_urls', 'video_urls', 'result'] as const;
const RESULT_FIELDS = [
  'result_url',
  'resultUrl',
  'image_url',
  'imageUrl',
  'output_url',
  'outputUrl',
  'download_url',
  'downloadUrl',
  'url',
] as const;

function addressesWithin(value: unknown): string[] {
  const fields = record(value);
  if (!fields) return httpUrlList(value);
  return RESULT_FIELDS.map((field) => addressesWithin(fields[field])).find((found) => found.length > 0) ?? [];
}

/** The addresses of a task's results, in order and each once. */
export function resultUrlsFromResponse(reply: unknown): string[] {
  const data = record(asPlainObject(reply).data) ?? asPlainObject(reply);
  const lists = RESULT_LIST_FIELDS.map((field) => addressesWithin(data[field]));
  return [...new Set(lists.find((found) => found.length > 0) ?? addressesWithin(data))];
}

const UPLOADED_URL_FIELDS = [
  'url',
  'file_url',
  'fileUrl',
  'oss_url',
  'ossUrl',
  'public_url',
  'publicUrl',
  'asset_url',
  'assetUrl',
];

/** Where an uploaded file is: the reply says it, or the request already did. */
export const uploadedUrlFromResponse = (request: unknown, reply: unknown): string =>
  recordText(reply, UPLOADED_URL_FIELDS) ||
  recordText(asPlainObject(reply).data, UPLOADED_URL_FIELDS) ||
  recordText(request, UPLOADED_URL_FIELDS);
