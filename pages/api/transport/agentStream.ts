import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { randomUuid } from '../../base/requestIds';
import { announceQuotaChange } from '../quotaChange';
import type { ServiceConnection } from './ServiceConnection';

export interface StreamOptions {
  /** Its presence makes the request a POST. */
  body?: object;
  signal?: AbortSignal;
}

interface StreamRequest {
  url: string;
  headers: Record<string, string>;
  body?: string;
}

const INTERRUPTED = '连接暂时中断，正在自动重连';
const STATUS_MESSAGES: Record<number, string> = {
  401: '登录已过期，请重新登录',
  402: '主账号余额不足，请充值后再试',
  403: '当前账号无权执行此操作',
  404: 'Agent 执行服务尚未连接',
  422: '消息或引用素材不可用，请检查后再发送',
};

/** For messages that never left this computer. */
const HOST_MESSAGES: Record<string, string> = {
  'records-not-saved': '磁盘无法写入，消息未发送，请检查后重试',
  'not-connected': '网络未连接，消息未发送，请检查网络后重试',
};

function parseRefusal(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}

/** Its payload tells whether the service itself has refused, or a gateway before it. */
function refusal(status: number, { body = '', code = '' }): ApiRequestError {
  // The balance refresh detects the expired login and signs the user out.
  if (status === 401) announceQuotaChange();
  const unsent = HOST_MESSAGES[code];
  const payload = unsent ? { code, detail: unsent } : parseRefusal(body);
  return new ApiRequestError(status, payload, unsent ?? STATUS_MESSAGES[status] ?? INTERRUPTED);
}

/** Opens an event stream of the agent runtime, through the host where there is one. It has no time limit. */
export async function agentRuntimeStream(
  service: ServiceConnection,
  path: string,
  { body, signal }: StreamOptions = {},
): Promise<Response> {
  if (!/^\/client\/agent\/(?:conversations|turns)\//.test(path)) throw new UserRefusal('无效的 Agent 流地址');
  const request: StreamRequest = {
    url: service.apiUrl(path),
    headers: {
      Authorization: `Bearer ${service.accessToken}`,
      Accept: 'text/event-stream',
      ...(body && { 'Content-Type': 'application/json' }),
    },
    ...(body && { body: JSON.stringify(body) }),
  };
  if (globalThis.orvanta) {
    const members = [orvanta.agentStreamStart, orvanta.onAgentStream, orvanta.agentStreamCancel];
    if (!members.every(Boolean)) throw new UserRefusal('当前客户端尚未加载流式通道，请重启新版开发客户端');
    return openBridgeEventStream(request, signal);
  }
  const { url, ...init } = request;
  const reply = await fetch(url, { ...init, method: body ? 'POST' : 'GET', signal, redirect: 'manual' });
  if (!reply.ok) throw refusal(reply.status, { body: await reply.text() });
  return reply;
}

function openBridgeEventStream(request: StreamRequest, signal?: AbortSignal): Promise<Response> {
  const closedError = () => new DOMException('连接已关闭', 'AbortError');
  if (signal?.aborted) return Promise.reject(closedError());
  const streamId = randomUuid();

  return new Promise((resolve, reject) => {
    let isOpen = true;
    let bytes: ReadableStreamDefaultController<Uint8Array>;
    const stream = new ReadableStream<Uint8Array>({
      start: (controller) => {
        bytes = controller;
      },
      cancel: () => close(true),
    });

    function close(cancelsHost: boolean): void {
      if (!isOpen) return;
      isOpen = false;
      unsubscribe();
      signal?.removeEventListener('abort', abort);
      if (cancelsHost) orvanta.agentStreamCancel({ streamId }).catch(() => {});
    }
    function fail(error: unknown): void {
      if (isOpen) bytes.error(error);
      close(true);
      reject(error);
    }
    const abort = () => fail(closedError());

    // Subscribed first: a chunk can arrive before the answer to the start.
    const unsubscribe = orvanta.onAgentStream(({ streamId: id, type, data, error }) => {
      if (id !== streamId || !isOpen) return;
      if (type === 'chunk') return bytes.enqueue(new Uint8Array(data ?? []));
      if (type === 'end') bytes.close();
      else bytes.error(new UserRefusal(error || INTERRUPTED));
      close(false);
    });
    signal?.addEventListener('abort', abort);

    orvanta.agentStreamStart({ streamId, ...request }).then(({ ok, status, contentType, body, error }) => {
      if (!ok || !contentType.includes('text/event-stream'))
        return fail(refusal(status, { body, code: error }));
      resolve(new Response(stream, { headers: { 'content-type': contentType } }));
    }, fail);
  });
}
