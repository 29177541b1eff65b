import { isoNow } from '../../base/isoNow';
import {
  type AgentConversation,
  type AgentMessage,
  defaultAgentSettings,
} from '../conversation/AgentConversation';
import type { AgentView } from '../conversation/AgentWorkspaceState';
import { normalizeAgentAssets } from '../conversation/agentAssets';
import type { AgentTurnState } from '../conversation/reduceTurnEvent';
import type { AgentContext, AgentConversationDetail } from './agentRuntimeClient';

const among = (ids: string[], assets: { id: string }[]) =>
  ids.filter((id) => assets.some((asset) => asset.id === id));

export function mapAgentConversation(detail: AgentConversationDetail): AgentConversation {
  const context = detail.context ?? {};
  const assets = normalizeAgentAssets(context.references);
  const replyIds = new Set(detail.turns?.map((turn) => turn.message_id));
  return {
    id: detail.id ?? detail.conversation_id ?? '',
    title: detail.title || '新的创作',
    createdAt: detail.created_at,
    updatedAt: detail.updated_at,
    settings: { ...defaultAgentSettings, ...context.settings },
    instructions: context.instructions ?? '',
    ...(context.canvas_id && { canvasId: context.canvas_id }),
    assets,
    selectedAssetIds: among(context.selected_asset_ids ?? [], assets),
    runs: [],
    messages: (detail.messages ?? []).flatMap(({ id, role, content, created_at }): AgentMessage[] =>
      role === 'user' || (role === 'assistant' && replyIds.has(id))
        ? [{ id, role, content: String(content ?? ''), createdAt: created_at, assetIds: [] }]
        : [],
    ),
  };
}

/** The turn's message takes the text received so far; it is appended when the conversation lacks it. */
export function withTurnText(conversation: AgentConversation, turn: AgentTurnState): AgentConversation {
  const { messageId: id, text: content } = turn;
  if (!id || turn.conversationId !== conversation.id) return conversation;
  const messages: AgentMessage[] = conversation.messages.some((message) => message.id === id)
    ? conversation.messages.map((message) => (message.id === id ? { ...message, content } : message))
    : [...conversation.messages, { id, role: 'assistant', content, createdAt: isoNow() }];
  return { ...conversation, messages };
}

/** The list with the service's copy in it. Unsaved edits, the local selection and streamed text are kept. */
export function mergeServerConversation(
  { conversations, turns }: Pick<AgentView, 'conversations' | 'turns'>,
  served: AgentConversation,
  draft: AgentContext = {},
): AgentConversation[] {
  const known = conversations.find(({ id }) => id === served.id);
  const selection = known?.selectedAssetIds ?? draft.selected_asset_ids ?? served.selectedAssetIds;
  const merged = Object.values(turns).reduce(withTurnText, {
    ...served,
    settings: draft.settings ?? served.settings,
    instructions: draft.instructions ?? served.instructions,
    selectedAssetIds: among(selection, served.assets),
  });
  return known
    ? conversations.map((other) => (other === known ? merged : other))
    : [merged, ...conversations];
}
