/*
 * Turns a call without a usable answer into an ApiRequestError, so that callers can classify it by
 * status, payload and name. Such an error comes from a call with no HTTP answer, a body that isn't
 * JSON, or a reply whose text reports a failed relay.
 */
import { asPlainObject } from '../values/records';
import { ApiRequestError } from './ApiRequestError';
import type { MessageReason } from './Message';

type TransportCode = 'request_timeout' | 'request_aborted' | 'network_error';

const TRANSPORT_FAILURES: Record<TransportCode, [name: string, text: string, MessageReason]> = {
  request_timeout: ['TimeoutError', '请求响应超时，请稍后重试', 'timeout'],
  request_aborted: ['AbortError', '请求已取消', 'cancelled'],
  network_error: ['ApiRequestError', '服务器连接失败，请稍后重试', 'offline'],
};

/** The error of a call that got no HTTP answer. */
export function transportError(code: TransportCode): ApiRequestError {
  const [name, text, reason] = TRANSPORT_FAILURES[code];
  // Status 0 is still a number, and isUnknownSubmitOutcome relies on that to keep the submission
  // as possibly charged.
  const error = new ApiRequestError(0, { code }, { text, reason });
  // isTransientRequestError checks for AbortError before it looks at status 0, so without this
  // name a cancelled call would be retried.
  error.name = name;
  return error;
}

export function parseJsonBody(text: string, status: number): unknown {
  try {
    return JSON.parse(text);
  } catch {
    const payload = { code: 'invalid_json' };
    if (status >= 300) throw new ApiRequestError(status, payload);
    throw new ApiRequestError(status, payload, {
      text: '服务器响应格式异常，请稍后重试',
      reason: 'outage',
    });
  }
}

const RELAY_FAILURE = /转发请求失败|存在未绑定的参数|系统错误|错误的ID|upstream_failed|"code"\s*:\s*50[02]/;

/** Legacy submit routes can answer 2xx and report a failed relay only in a text field. */
export function assertNoRelayFailure<Reply>(reply: Reply): Reply {
  const { raw, reason, message, msg, error, detail, status } = asPlainObject(reply);
  const texts = [typeof raw === 'string' ? raw : '', reason, message, msg, error, detail, status];
  if (!RELAY_FAILURE.test(texts.map((text) => String(text || '')).join('\n'))) return reply;
  // The whole reply becomes the payload, so a task id in it still keeps the submission from being
  // taken as refused.
  throw new ApiRequestError(422, reply);
}
