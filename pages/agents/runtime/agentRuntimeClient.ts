import type { ApiClient } from '../../api/ApiClient';
import type { AgentSettings } from '../conversation/AgentConversation';
import type { WireAssetRef } from '../conversation/agentAssets';
import type { AgentLocalRunClaim, AgentLocalRunCompletion } from '../local-steps/runLocalAgentTask';

export interface AgentContext {
  settings?: AgentSettings;
  instructions?: string;
  canvas_id?: string;
  references?: WireAssetRef[];
  selected_asset_ids?: string[];
}

export interface AgentMessageRequest {
  text: string;
  client_request_id: string;
  references: WireAssetRef[];
  context: AgentContext;
}

export interface AgentConversationDetail {
  id?: string;
  conversation_id?: string;
  title?: string;
  created_at: string;
  updated_at: string;
  context?: AgentContext;
  messages?: { id: string; role: string; content?: string; created_at: string }[];
  turns?: {
    turn_id?: string;
    id?: string;
    message_id?: string;
    status: string;
    latest_seq?: number;
    client_request_id?: string;
  }[];
  pending_local_runs?: { run_id?: string; id?: string }[];
}

export type AgentRuntimeClient = ReturnType<typeof agentRuntimeClient>;

/** Forms the paths and bodies of the agent runtime. Callers check the replies. */
export function agentRuntimeClient(api: Pick<ApiClient, 'agentRuntimeJson' | 'agentRuntimeStream'>) {
  const json = <Reply>(path: string, method?: string, body?: object) =>
    api.agentRuntimeJson(path, { method, body }) as Promise<Reply>;
  const at = (family: string, id: string) => `/client/agent/${family}/${encodeURIComponent(id)}`;
  return {
    skills: () => json<{ models: unknown[]; ready?: boolean }>('/client/agent/skills'),
    list: () => json<{ items: AgentConversationDetail[] }>('/client/agent/conversations?limit=50'),
    create: (context: AgentContext = {}, title = '') =>
      json<AgentConversationDetail>('/client/agent/conversations', 'POST', { context, title }),
    detail: (id: string) => json<AgentConversationDetail>(at('conversations', id)),
    patch: (id: string, context: AgentContext) =>
      json<AgentConversationDetail>(at('conversations', id), 'PATCH', { context }),
    send: (id: string, body: AgentMessageRequest, signal: AbortSignal) =>
      api.agentRuntimeStream(`${at('conversations', id)}/messages`, { body, signal }),
    events: (turnId: string, afterSeq: number, signal: AbortSignal) =>
      api.agentRuntimeStream(`${at('turns', turnId)}/events?after_seq=${afterSeq}`, { signal }),
    stop: (turnId: string) => json(`${at('turns', turnId)}/stop`, 'POST', {}),
    claim: (runId: string, deviceId: string) =>
      json<AgentLocalRunClaim>(`${at('runs', runId)}/claim`, 'POST', { device_id: deviceId }),
    complete: (runId: string, completion: AgentLocalRunCompletion) =>
      json(`${at('runs', runId)}/complete`, 'POST', completion),
  };
}
