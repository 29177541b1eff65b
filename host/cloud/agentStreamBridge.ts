/*
 * Lets a page start and cancel streamed requests to the agent's part of the service. `start`
 * checks the address and the id, registers the stream and sends the request. An event stream is
 * then handed to `forward`, which goes on after `start` has returned and ends with an `end` or
 * `error` event, while other replies are returned directly. Both share the `streams` map, through
 * which a cancel or a change of document finds the controller to abort.
 */
import type {
  AgentStreamBridgeEvent,
  AgentStreamStartRequest,
  AgentStreamStartResult,
} from '../../contracts/bridge/agentChannels';
import { bridgeEvents, channels } from '../../contracts/bridge/channels';
import { paidCalls } from '../../contracts/values/paidCalls';
import type { Page } from '../../desktop/Desktop';
import type { HostContext } from '../bridge/HostContext';
import { sendEvent } from '../bridge/sendEvent';
import { errorCode } from '../files/errorCode';
import { neverConnected, notConnected } from './neverConnected';
import { readReplyText } from './readReply';
import { recordsNotSaved, recordsSaved } from './recordsSaved';
import { timeLimit } from './timeLimit';

type StreamBody = AsyncIterable<Uint8Array> | null;

const refused = (error: string, status = 0): AgentStreamStartResult => ({
  ok: false,
  status,
  contentType: '',
  error,
});

/** Performs the agent's streamed requests for the main page and passes their bytes on as events. */
export function agentStreamBridge(host: HostContext): void {
  const streams = new Map<string, { page: Page; abort: AbortController }>();

  /** The request carries the login. The address is compared after parsing, so `..` cannot leave the prefix. */
  function isAgentAddress(address: string): boolean {
    const { cloudApiBaseUrl: base } = host.cloud;
    if (!base || !URL.canParse(address)) return false;
    // The slash at the end closes the prefix at a whole path segment: `/client/agent/turns/1`
    // passes, `/client/agent-access/grants` does not.
    return new URL(address).href.startsWith(new URL(`${base}/client/agent/`).href);
  }

  async function forward(page: Page, streamId: string, body: StreamBody, signal: AbortSignal) {
    const emit = (event: Omit<AgentStreamBridgeEvent, 'streamId'>) => {
      // Tested for every event, since the page may have changed between two chunks. An aborted
      // stream therefore ends silently, without even an `error` event.
      if (!signal.aborted && host.isTrustedPage(page)) {
        sendEvent(page, bridgeEvents.onAgentStream, { streamId, ...event });
      }
    };
    try {
      // A reply without a body counts as empty and yields just `end`. The bytes travel as a plain
      // array of numbers.
      for await (const bytes of body ?? []) emit({ type: 'chunk', data: [...bytes] });
      emit({ type: 'end' });
    } catch {
      emit({ type: 'error' });
    } finally {
      streams.delete(streamId);
    }
  }

  async function start(page: Page, { streamId, url, headers, body }: AgentStreamStartRequest) {
    if (!isAgentAddress(url)) return refused('invalid_stream_url');
    // A second stream under the same id would replace the first one's controller, and the first
    // could no longer be cancelled.
    if (!streamId || streams.has(streamId)) return refused('invalid_stream_id');
    const abort = new AbortController();
    const { signal } = abort;
    // Registered before the first `await`, so that a cancel or navigation also reaches a request
    // that is still waiting to be sent.
    streams.set(streamId, { page, abort });
    const method = body === undefined ? 'GET' : 'POST';
    let isAnswered = false;
    // The limit covers the wait for the reply's headers only. Once `isAnswered` is set it does
    // nothing, so a stream may run longer.
    timeLimit(paidCalls.others.limitMs).addEventListener('abort', () => isAnswered || abort.abort());
    try {
      await recordsSaved(host.desktop, method);
      // Following a redirect would post a paid message again.
      const reply = await host.cloud.fetch(url, { method, headers, body, signal, redirect: 'manual' });
      isAnswered = true;
      const { ok, status } = reply;
      const contentType = reply.headers.get('content-type') ?? '';
      if (ok && contentType.includes('text/event-stream')) {
        // Not awaited: the page gets the status now and the chunks as events. From here on
        // `forward` removes the map entry.
        void forward(page, streamId, reply.body, signal);
        return { ok, status, contentType };
      }
      const text = ok ? '' : await readReplyText(reply);
      // Closes the connection, as the body of a successful reply was not read.
      abort.abort();
      streams.delete(streamId);
      return { ok, status, contentType, body: text };
    } catch (error) {
      streams.delete(streamId);
      // A message that never left may be dropped like a refused one.
      if (errorCode(error) === recordsNotSaved) return refused(recordsNotSaved, 400);
      // Only for a POST does it matter whether the message left. A failed GET is reported as
      // `network_error` either way.
      const isUnsent = method === 'POST' && neverConnected(error);
      return isUnsent ? refused(notConnected, 400) : refused('network_error');
    }
  }

  host.handleFrom(channels.agentStreamStart, (sender, request) =>
    host.isTrusted(sender) ? start(sender.page, request) : refused('untrusted_sender'),
  );
  host.handleFrom(channels.agentStreamCancel, (sender, request) => {
    const stream = streams.get(String(request?.streamId ?? ''));
    // An unknown id gives an undefined page and fails here too, as does a stream that belongs to
    // another page.
    if (!host.isTrusted(sender) || stream?.page !== sender.page) return { ok: false };
    // The entry stays until the aborted work stops: `forward` or the `catch` in `start` deletes
    // it.
    stream.abort.abort();
    return { ok: true };
  });
  host.onDocumentChanged((page) => {
    for (const stream of streams.values()) if (stream.page === page) stream.abort.abort();
  });
}
