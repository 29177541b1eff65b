import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { isRefusedReply } from '../../../contracts/errors/isRefusedReply';
import { isLoginExpiredError } from '../../../contracts/errors/loginExpiry';
import { parseJsonBody, transportError } from '../../../contracts/errors/transportError';
import { isNonBlankText } from '../../../contracts/values/fieldText';
import { isSuccessCode } from '../../../contracts/values/isSuccessCode';
import { paidCalls } from '../../../contracts/values/paidCalls';
import { asPlainObject, record } from '../../../contracts/values/records';
import { announceQuotaChange, notifyQuotaChange } from '../quotaChange';
import { beginCancellation, type CallCancellation } from './callCancellation';
import { pageRoute } from './pageRoute';

const READ_REQUEST_TIMEOUT_MS = 30_000;
const FREE_TIMEOUT_MS = 60_000;

interface JsonRequest {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  signal?: AbortSignal;
}

export interface RequestOptions {
  /** False gives the reply as it came, its envelope included. */
  unwrap?: boolean;
  /** Set by `ServiceConnection.strict`. */
  isStrict?: boolean;
  /** Words a non-2xx reply, where the general sentences don't fit. */
  errorMessage?: (status: number, reply: unknown) => string;
  /** For the whole call, in milliseconds; 0 means no limit. */
  timeoutMs?: number;
}

const pathOf = (url: string): string => (URL.canParse(url) ? new URL(url).pathname : url);

/** `/client/generation-v2/` doesn't match: its calls set their own limits. */
export const isGenerationPath = (url: string): boolean => pathOf(url).includes('/client/generation/');

/** Writes that cost nothing and that a page waits for. A silent connection would block it until the next sign-in. */
const FREE_PATH =
  /\/account\/|\/client\/(?:recharge|tickets|notifications|announcements|templates|pose\/assets)(?:\/|$)|\/client\/canvas(?:\/[^/]+(?:\/duplicate)?)?$/;

function defaultTimeLimit(url: string, isReading: boolean): number | undefined {
  if (isReading) return READ_REQUEST_TIMEOUT_MS;
  if (FREE_PATH.test(pathOf(url))) return FREE_TIMEOUT_MS;
  return isGenerationPath(url) ? paidCalls.others.limitMs : undefined;
}

interface Call extends Omit<JsonRequest, 'signal'> {
  url: string;
  method: string;
  headers: Record<string, string>;
  timeoutMs: number | undefined;
  /** A read-only method, which is safe to send twice. */
  isReading: boolean;
}

interface Answer {
  status: number;
  text: string;
}

/**
 * One JSON call to the service. Methods other than GET, HEAD and OPTIONS are sent at most once; after an unknown
 * outcome the caller must look the request up.
 */
export async function requestJson(
  url: string,
  request: JsonRequest = {},
  accessToken = '',
  options: RequestOptions = {},
): Promise<unknown> {
  const { signal, method = 'GET', ...rest } = request;
  const isReading = ['GET', 'HEAD', 'OPTIONS'].includes(method.toUpperCase());
  const headers = new Headers(request.headers);
  headers.set('content-type', 'application/json');
  if (accessToken) headers.set('authorization', `Bearer ${accessToken}`);
  const timeoutMs = options.timeoutMs ?? defaultTimeLimit(url, isReading);
  const call: Call = { ...rest, url, method, headers: Object.fromEntries(headers), timeoutMs, isReading };

  const cancellation = beginCancellation(signal, timeoutMs);
  try {
    cancellation.signal.throwIfAborted();
    const answer = await send(call, cancellation);
    return readAnswer(answer, method, options);
  } catch (error) {
    if (cancellation.signal.aborted) throw cancellation.signal.reason;
    const failure = asTransportError(error);
    // The refresh detects an expired login and signs the user out. After 402, the balance on screen may be too high; but
    // quotes follow every pause in typing, and would refresh it each time.
    const isShort = failure.status === 402 && !isReading && !url.endsWith('/quote');
    if (accessToken && (isShort || isLoginExpiredError(failure))) announceQuotaChange();
    throw failure;
  } finally {
    cancellation.end();
  }
}

async function send(call: Call, cancellation: CallCancellation): Promise<Answer> {
  if (globalThis.orvanta) {
    const answer = await askHost(call, cancellation);
    if (answer) return answer;
    if (!call.isReading) throw transportError('network_error');
  }
  return askFromPage(call, cancellation);
}

/** Null when there was no HTTP response, or when the bridge call itself failed. */
async function askHost(call: Call, cancellation: CallCancellation): Promise<Answer | null> {
  const { url, method, headers, body, timeoutMs } = call;
  try {
    const result = await cancellation.race(orvanta.apiRequest({ url, method, headers, body, timeoutMs }));
    if (!result.ok && result.statusText === 'request-timeout') throw transportError('request_timeout');
    return result.status === 0 ? null : { status: result.status, text: result.body };
  } catch (error) {
    if (error instanceof Error && !isConnectionFailure(error.message)) throw error;
    return null;
  }
}

async function askFromPage(call: Call, cancellation: CallCancellation): Promise<Answer> {
  const { url, method, headers, body } = call;
  const { signal } = cancellation;
  // The host has no cache either: a task's status must never come from one.
  const reply = await cancellation.race(
    fetch(pageRoute(url), { method, headers, body, signal, cache: 'no-store' }),
  );
  return { status: reply.status, text: await cancellation.race(reply.text()) };
}

function readAnswer({ status, text }: Answer, method: string, options: RequestOptions): unknown {
  const reply = parseJsonBody(text, status);
  if (status < 200 || status > 299) {
    throw new ApiRequestError(status, reply, options.errorMessage?.(status, reply));
  }
  notifyQuotaChange(method, reply);
  if (options.isStrict && isRefusedReply(reply)) throw new ApiRequestError(status, reply);
  return options.unwrap === false ? reply : unwrapEnvelope(reply);
}

export const isConnectionFailure = (message: string): boolean =>
  /failed to fetch|fetch failed|network/i.test(message);

function asTransportError(error: unknown): ApiRequestError {
  if (error instanceof ApiRequestError) return error;
  const name = error instanceof Error ? error.name : '';
  if (name === 'AbortError') return transportError('request_aborted');
  return transportError(name === 'TimeoutError' ? 'request_timeout' : 'network_error');
}

/** A reply can refuse in one field and still name a task that runs, and is charged. */
export function isAcceptedTask(reply: unknown): boolean {
  const envelope = asPlainObject(reply);
  const data = asPlainObject(envelope.data);
  const status = String(envelope.status ?? data.status ?? '').toLowerCase();
  const taskId = [envelope.task_id, envelope.taskId, data.task_id, data.taskId].find(Boolean);
  const isAdmitted = envelope.allowed === true || status === 'submitted' || status === '1';
  return isNonBlankText(taskId) && isAdmitted;
}

/** The result inside `{ code, data }`. A failing code beside an accepted task counts as accepted. */
export function unwrapEnvelope(reply: unknown): unknown {
  const envelope = record(reply);
  if (!envelope) return reply;
  if (isSuccessCode(envelope.code)) return envelope.data ?? reply;
  if (isAcceptedTask(reply)) return { ...envelope, ...asPlainObject(envelope.data) };
  throw new ApiRequestError(200, reply);
}
