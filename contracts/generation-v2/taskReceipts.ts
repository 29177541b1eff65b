import { UserRefusal } from '../errors/customerMessage';
import { type PlainRecord, record } from '../values/records';
import type { GenerationV2Body } from './buildGenerationV2Body';
import { allowedKeys, hasBlankOrControl, isQuoteFingerprint } from './fieldChecks';
import type { GenerationV2ModelId } from './GenerationV2Capabilities';
import { GENERATION_V2_QUERY_PATH_TEMPLATE } from './generationV2Paths';
import { type ReceiptOutput, receiptResults } from './receiptResults';

/**
 * A reply is trusted only after comparison with the request that this client built and stored. The caller decides what
 * follows a refusal; the messages already say whether anything was submitted.
 */

type PointsValue = number | string;

export interface GenerationV2Quote {
  success: true;
  model_id: GenerationV2ModelId;
  output_count: number;
  estimated_points: PointsValue;
  quote_fingerprint: string;
  [field: string]: unknown;
}

export interface GenerationV2TaskReceipt {
  success: true;
  model_id: GenerationV2ModelId;
  client_request_id: string;
  task_id: string;
  query_path: string;
  status: 'submitted' | 'running' | 'needs_review' | 'completed' | 'failed';
  terminal: boolean;
  data: PlainRecord;
  error_code?: unknown;
  [field: string]: unknown;
}

/** The receipt of a finished task, stored with it in place of the service's last reply. */
export interface GenerationV2TerminalReceipt extends GenerationV2TaskReceipt {
  receipt_version: 1;
  output_count: number;
  status: 'completed' | 'failed';
  terminal: true;
  /** As the reply gave it, number or text. */
  charged_points?: PointsValue;
  partial_success: boolean;
  data: {
    status: 2 | 3;
    result_urls: string[];
    outputs?: ReceiptOutput[];
  };
}

/** What a receipt is checked against: a canonical body, or any record with these settled fields. */
interface ReceiptRequest {
  model: string;
  client_request_id?: string;
  output_count: number;
}

const isDecimalText = (value: unknown): value is string =>
  typeof value === 'string' && /^\d+(?:\.\d+)?$/.test(value);

function isPointsValue(value: unknown): value is PointsValue {
  return isDecimalText(value) || (typeof value === 'number' && Number.isFinite(value) && value >= 0);
}

/** Generation-v2 tasks have their own query path and are never queried on the legacy one. */
export function generationV2QueryPath(taskId: unknown): string {
  const isSound =
    typeof taskId === 'string' &&
    /^v2_./s.test(taskId) &&
    !hasBlankOrControl(taskId) &&
    // A lone surrogate can't be URL-encoded.
    !/\p{Surrogate}/u.test(taskId);
  if (!isSound) throw new UserRefusal('专用任务标识无效，不能改用旧查询接口');
  return GENERATION_V2_QUERY_PATH_TEMPLATE.replace('{task_id}', encodeURIComponent(taskId));
}

/** The service's error code, upper-cased, wherever a thrown error carries it; an empty text without one. */
export function generationV2ErrorCode(error: unknown): string {
  const inside = (value: unknown) => [record(value)?.payload, record(value)?.detail, record(value)?.data];
  const holders = [error, ...inside(error), ...inside(record(error)?.payload)];
  const codes = holders.map((holder) => record(holder)?.error_code);
  return codes.find((code) => typeof code === 'string')?.toUpperCase() ?? '';
}

/** The quote, when it prices exactly this request. */
export function assertGenerationV2Quote(response: unknown, request: GenerationV2Body): GenerationV2Quote {
  const quote = record(response);
  const isComplete =
    quote?.success === true &&
    quote.model_id === request.model &&
    quote.output_count === request.output_count &&
    isPointsValue(quote.estimated_points) &&
    isQuoteFingerprint(quote.quote_fingerprint) &&
    quote.currency === 'points' &&
    quote.price_source === 'server';
  if (!isComplete) {
    throw new UserRefusal('服务器报价不完整或与本次参数不一致，尚未提交；请重新点击生成或继续原请求');
  }
  if (request.model === 'image_gpt_2_5') {
    const parameters = record(quote.normalized_parameters);
    const isSame = (['resolution', 'aspect_ratio', 'aspectRatio'] as const).every(
      (name) => parameters?.[name] === request[name],
    );
    if (!isSame) throw new UserRefusal('服务器报价参数与本次图片请求不一致，尚未提交生成');
  }
  if (Object.hasOwn(quote, 'business_context') || Object.hasOwn(quote, 'billing_mode')) {
    throw new UserRefusal('服务器报价包含非本次请求的业务上下文，尚未提交生成');
  }
  if (request.model === 'video_minimax_h3') {
    // A video costs one point per second.
    const isFair =
      amountEquals(quote.billable_seconds, request.duration) &&
      amountEquals(quote.points_per_second, 1) &&
      amountEquals(quote.estimated_points, request.duration);
    if (!isFair) throw new UserRefusal('本次视频生成的费用校验未通过，请重新点击生成');
  }
  return quote as GenerationV2Quote;
}

const amountEquals = (value: unknown, amount: number): boolean =>
  isPointsValue(value) && Number(value) === amount;

/** The numbers of `data.status` that may go with each status. */
const RUNNING = { terminal: false, codes: [0, 1] };
const STATES: ReadonlyMap<unknown, { terminal: boolean; codes: unknown[] }> = new Map([
  ['submitted', RUNNING],
  ['running', RUNNING],
  ['needs_review', RUNNING],
  ['completed', { terminal: true, codes: [2] }],
  ['failed', { terminal: true, codes: [3] }],
]);

/** The reply to a submit or a query, when it is about the expected task; what is not given is not compared. */
export function assertGenerationV2Task(
  response: unknown,
  expectedTaskId?: string,
  expectedModel?: string,
  expectedClientRequestId?: string,
): GenerationV2TaskReceipt {
  const reply = record(response);
  const data = record(reply?.data);
  const isExpected =
    reply?.success === true &&
    (reply.model_id === 'image_gpt_2_5' || reply.model_id === 'video_minimax_h3') &&
    (!expectedModel || reply.model_id === expectedModel) &&
    (expectedClientRequestId === undefined || reply.client_request_id === expectedClientRequestId) &&
    typeof reply.task_id === 'string' &&
    reply.query_path === generationV2QueryPath(reply.task_id) &&
    (!expectedTaskId || reply.task_id === expectedTaskId) &&
    typeof reply.terminal === 'boolean';
  if (!isExpected || !data) {
    throw new UserRefusal('专用任务响应不完整或身份不一致，请保留原请求标识并恢复查询；不要重新生成');
  }
  const state = STATES.get(reply.status);
  if (!state || state.terminal !== reply.terminal || !state.codes.includes(data.status)) {
    throw new UserRefusal('任务状态暂未同步');
  }
  return reply as GenerationV2TaskReceipt;
}

/** The receipt of a finished task, made once from the reply that reports it, and made again to check it. */
export function buildGenerationV2TerminalReceipt(
  response: unknown,
  request: ReceiptRequest,
  expectedTaskId: string,
): GenerationV2TerminalReceipt {
  const { model, client_request_id: requestId, output_count: count } = request;
  if (!requestId) throw new UserRefusal('终态凭据缺少原请求身份');
  const reply = assertGenerationV2Task(response, expectedTaskId, model, requestId);
  const { status } = reply;
  // The service may give null for a field that it leaves out.
  const points = reply.charged_points ?? undefined;
  const partial = reply.partial_success ?? false;
  const isFinished = status === 'completed' || status === 'failed';
  if (!isFinished || (reply.output_count ?? count) !== count) {
    throw new UserRefusal('终态凭据与原输出任务不一致');
  }
  if (points !== undefined && !isPointsValue(points)) throw new UserRefusal('终态凭据点数格式无效');
  if (typeof partial !== 'boolean') throw new UserRefusal('终态凭据部分完成标记无效');
  if (partial && (status !== 'completed' || count < 2)) {
    throw new UserRefusal('终态凭据部分完成标记与输出数不一致');
  }
  return {
    receipt_version: 1,
    success: true,
    model_id: reply.model_id,
    client_request_id: requestId,
    task_id: reply.task_id,
    query_path: reply.query_path,
    output_count: count,
    status,
    terminal: true,
    ...(points !== undefined && { charged_points: points }),
    partial_success: partial,
    data: {
      status: status === 'completed' ? 2 : 3,
      ...receiptResults(reply.data, { count, status, partial }),
    },
  };
}

const RECEIPT_KEYS = [
  ...['receipt_version', 'success', 'model_id', 'client_request_id', 'task_id', 'query_path'],
  ...['output_count', 'status', 'terminal', 'charged_points', 'partial_success', 'data'],
];

/** A stored receipt, checked by the same rules as a reply. Callers use the result, never the stored record. */
export function assertGenerationV2TerminalReceipt(
  receipt: unknown,
  request: ReceiptRequest,
  expectedTaskId: string,
): GenerationV2TerminalReceipt {
  const stored = record(receipt);
  if (stored?.receipt_version !== 1 || stored.output_count !== request.output_count) {
    throw new UserRefusal('本地终态凭据版本或输出身份无效');
  }
  allowedKeys(stored, RECEIPT_KEYS);
  const data = record(stored.data);
  if (!data) throw new UserRefusal('本地终态凭据缺少结果');
  allowedKeys(data, ['status', 'result_urls', 'outputs']);
  for (const entry of Array.isArray(data.outputs) ? data.outputs : []) {
    const output = record(entry);
    if (!output) throw new UserRefusal('本地终态凭据索引无效');
    allowedKeys(output, ['index', 'status', 'result_url', 'error_code']);
  }
  return buildGenerationV2TerminalReceipt(stored, request, expectedTaskId);
}

/** Whether a receipt is settled: nothing is left to ask the service for. */
export function generationV2TerminalReceiptHasResults(receipt: GenerationV2TerminalReceipt): boolean {
  const { status, output_count: count, data } = receipt;
  if (status === 'failed') return true;
  if (!data.outputs) return count === 1 && data.result_urls.length === 1;
  const completed = data.outputs.filter((output) => output.status === 'completed');
  return (
    data.outputs.length === count &&
    completed.length > 0 &&
    completed.every((output) => output.result_url) &&
    data.result_urls.length === completed.length
  );
}
