/*
 * Connects a simulated page to the host's event stream bridge without real message passing. The
 * bridge registers its handlers in a map, page calls look them up there by channel, and events
 * sent to the page go to its set of listeners. Opening the next page first tells the bridge that
 * the previous one has ended.
 */
import { channels } from '../../../contracts/bridge/channels';
import type { HostContext } from '../../../host/bridge/HostContext';
import { agentStreamBridge } from '../../../host/cloud/agentStreamBridge';
import type { World } from './World';

type Handler = (sender: object, request: unknown) => unknown;

/** The host's real bridge for event streams. Each call of the result ends the previous page and serves the next. */
export function openAgentStreams({ host, service }: World): () => Record<string, unknown> {
  let endPage = () => {};
  return () => {
    endPage();
    const handlers = new Map<unknown, Handler>();
    const listeners = new Set<(event: unknown) => void>();
    const page = {
      send(_: string, event: unknown) {
        for (const listener of listeners) listener(event);
      },
    };
    agentStreamBridge({
      ...host.context,
      cloud: { ...host.context.cloud, cloudApiBaseUrl: service.origin },
      handleFrom: (channel: unknown, handler: Handler) => handlers.set(channel, handler),
      isTrusted: () => true,
      isTrustedPage: () => true,
      onDocumentChanged(listener: (ended: object) => void) {
        // Passes the same object that `call` gives as the sender's page, so the bridge can match
        // the two by identity.
        endPage = () => listener(page);
      },
    } as unknown as HostContext);
    // Being async, it turns a handler's throw into a rejection; a channel without a handler gives
    // undefined.
    const call = (channel: unknown) => async (request: unknown) => handlers.get(channel)?.({ page }, request);
    return {
      agentStreamStart: call(channels.agentStreamStart),
      agentStreamCancel: call(channels.agentStreamCancel),
      onAgentStream(listener: (event: unknown) => void) {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
    };
  };
}
