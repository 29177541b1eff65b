import { bridgeEvent, channel } from './channel';

export interface AgentStreamStartRequest {
  streamId: string;
  url: string;
  headers: Record<string, string>;
  body?: string;
}

export interface AgentStreamStartResult {
  ok: boolean;
  status: number;
  contentType: string;
  /** The service's own words, when it refused the request. */
  body?: string;
  /** Why there is no answer. */
  error?: string;
}

export interface AgentStreamBridgeEvent {
  streamId: string;
  type: string;
  /** Byte values: events cross as JSON. */
  data?: number[];
  error?: string;
}

export const agentChannels = {
  agentStreamStart:
    channel<(request: AgentStreamStartRequest) => AgentStreamStartResult>('agent-stream-start'),
  agentStreamCancel: channel<(request: { streamId: string }) => { ok: boolean }>('agent-stream-cancel'),
};

export const agentEvents = {
  onAgentStream: bridgeEvent<AgentStreamBridgeEvent>('agent-stream-event'),
};
