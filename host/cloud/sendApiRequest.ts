import type { ApiRequestPayload, BridgeHttpResult } from '../../contracts/bridge/cloudChannels';
import { paidCalls } from '../../contracts/values/paidCalls';
import type { HostContext } from '../bridge/HostContext';
import { errorCode } from '../files/errorCode';
import { appendApiDebug, isRepeatedReply, loggedAddress, shouldDebugApi } from './diagnosticLog';
import { failureText } from './failureText';
import { followsRedirects, isPaidSubmit } from './isPaidSubmit';
import { maskText } from './maskText';
import { isUntrusted, neverConnected, notConnected } from './neverConnected';
import { privateValues } from './privateValues';
import { readReplyText } from './readReply';
import { recordsNotSaved, recordsSaved } from './recordsSaved';
import { summarizeRequestBody } from './summarizeRequestBody';
import { timeLimit } from './timeLimit';

const UNTRUSTED = '服务器证书不受信任：请校准电脑的日期和时间，或关闭代理、安全软件的加密连接检查后重试';

/** Paths on which the service may take minutes to answer. */
const slowPaths = ['/client/generation/', '/client/digital-human/tasks', '/client/digital-human/tts/tasks'];

/** An id "..", which an extension may give to a batch, would lead from "delete one" to "delete all". */
const LEADS_UPWARDS = /^[^?#]*\/(?:\.|%2e){1,2}(?:[/?#]|$)/i;

/**
 * Sends one request of a page and never retries: only the page can find out whether a failed request arrived. Never
 * rejects.
 */
export async function sendApiRequest(
  host: HostContext,
  request: ApiRequestPayload,
): Promise<BridgeHttpResult> {
  const start = performance.now();
  const elapsedMs = () => Math.round(performance.now() - start);
  const { method = 'GET', headers, binary } = request;
  const address = typeof request.url === 'string' ? request.url : '';
  let limit: AbortSignal | undefined;
  try {
    const url = new URL(address);
    if (!/^https?:$/.test(url.protocol) || LEADS_UPWARDS.test(address)) {
      return unanswered(0, 'invalid-url', 'invalid_request_url');
    }
    const summary = {
      time: new Date().toISOString(),
      method,
      host: url.host,
      path: url.pathname,
      body: summarizeRequestBody(request.body, binary),
    };
    // Pages count from before the records are saved.
    limit = limitOf(request, url);
    await recordsSaved(host.desktop, method);
    const redirect = followsRedirects(method, url) ? 'follow' : 'manual';
    const reply = await host.cloud.fetch(url, {
      method,
      headers,
      body: bodyToSend(request),
      redirect,
      signal: limit,
    });
    const { ok, status, statusText } = reply;
    const body = await readReplyText(reply);
    const isLogged = shouldDebugApi(url, status) || (binary && method === 'PUT');
    if (isLogged && !isRepeatedReply(method, url, body)) {
      const answer = {
        elapsedMs: elapsedMs(),
        ok,
        status,
        statusText,
        response: maskText(body, privateValues(request)),
      };
      await appendApiDebug(host, { ...summary, ...answer });
    }
    return { ok, status, statusText, body };
  } catch (error) {
    const answer = limit?.aborted ? outOfTime : answerToFailure(error, method, address);
    const { status, statusText } = answer;
    await appendApiDebug(host, {
      time: new Date().toISOString(),
      elapsedMs: elapsedMs(),
      method,
      path: loggedAddress(address),
      ok: false,
      status,
      statusText,
      response: limit?.aborted ? 'request_timeout_1200s' : failureText(error) || 'network_error',
    });
    return answer;
  }
}

const unanswered = (status: number, statusText: string, detail: string): BridgeHttpResult => ({
  ok: false,
  status,
  statusText,
  body: JSON.stringify({ detail }),
});

/** Pages match the code where the service's own 400 leaves the outcome open. */
const neverSent = (code: string, detail: string): BridgeHttpResult => ({
  ok: false,
  status: 400,
  statusText: code,
  body: JSON.stringify({ code, detail }),
});

/** Pages match this code, whatever the time limit was. */
const outOfTime = unanswered(408, 'request-timeout', 'request_timeout_1200s');

/** A paid request that never left is reported as a refusal: it needs no lookup, and may be sent again. */
function answerToFailure(error: unknown, method: string, address: string): BridgeHttpResult {
  if (error instanceof Error && errorCode(error) === recordsNotSaved)
    return neverSent(recordsNotSaved, error.message);
  // Pages repeat other calls themselves, and the browser may trust the certificate.
  if (isUntrusted(error) && !/^(?:GET|HEAD|OPTIONS)$/i.test(method))
    return neverSent(notConnected, UNTRUSTED);
  if (neverConnected(error) && isPaidSubmit(method, new URL(address)))
    return neverSent(notConnected, '网络未连接，请检查网络后重试');
  return unanswered(0, 'network-error', 'network_error');
}

function limitOf({ timeoutMs }: ApiRequestPayload, url: URL): AbortSignal | undefined {
  const isSlow = slowPaths.some((path) => url.pathname.includes(path));
  const limit = timeoutMs ?? (isSlow ? paidCalls.others.limitMs : 0);
  return limit > 0 ? timeLimit(limit) : undefined;
}

function bodyToSend({ body, binary }: ApiRequestPayload): Uint8Array | undefined {
  if (!body) return undefined;
  // Sent as bytes, so that fetch adds no content type of its own.
  if (typeof body === 'string') return binary ? undefined : Buffer.from(body);
  return body;
}
