import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isOrdinaryImageModel, validateOrdinaryModelSelection } from '../../../contracts/values/imageModels';
import { asPlainObject } from '../../../contracts/values/records';
import type { AgentConversation, AgentImageAction } from '../conversation/AgentConversation';

export const MAX_LOCAL_ASSETS = 32;
const RECENT_MESSAGES = 20;

export type AgentChatRequest = ReturnType<typeof buildAgentChatRequest>;

/** Answers in place of the service: a demonstration that charges nothing. */
export interface AgentPreviewAdapter {
  turn(request: AgentChatRequest): Promise<{ message: string; action?: unknown }>;
  upload(file: File): Promise<string>;
}

export function buildAgentChatRequest(conversation: AgentConversation, requestId: string, models: string[]) {
  const { id, assets, instructions, settings } = conversation;
  if (assets.length > MAX_LOCAL_ASSETS) throw new UserRefusal('本段对话最多保留 32 张素材，请新建对话继续');
  const messages = conversation.messages.map(({ role, content }) => ({ role, content }));
  if (messages.some(({ content }) => content.length > 6000))
    throw new UserRefusal('单条消息太长，请缩短后发送');
  const older = messages.slice(0, -RECENT_MESSAGES).map(({ role, content }) => `[${role}] ${content}`);
  const memory = [
    instructions && `用户固定要求：\n${instructions}`,
    older.length > 0 && `较早对话原文（后续更正优先）：\n${older.join('\n')}`,
  ]
    .filter(Boolean)
    .join('\n\n');
  if (memory.length > 16_000) {
    throw new UserRefusal('这段对话较长，请把需要保留的要求整理到新对话后继续；原记录会保留');
  }
  return {
    conversation_id: id,
    client_request_id: requestId,
    messages: messages.slice(-RECENT_MESSAGES),
    memory,
    assets: assets.map((asset) => ({ id: asset.id, name: asset.name, role: asset.role })),
    settings,
    available_models: models,
  };
}

export function validateGenerateImageAction(
  candidate: unknown,
  { assets }: AgentConversation,
): AgentImageAction {
  const { kind, prompt, count, asset_ids: ids, model, resolution, ratio } = asPlainObject(candidate);
  const isComplete =
    kind === 'generate_image' &&
    typeof prompt === 'string' &&
    prompt.trim() !== '' &&
    prompt.length <= 12_000 &&
    typeof count === 'number' &&
    Number.isInteger(count) &&
    count >= 1 &&
    count <= 10 &&
    Array.isArray(ids) &&
    ids.length <= 10 &&
    new Set(ids).size === ids.length &&
    ids.every((id) => assets.some((asset) => asset.id === id)) &&
    isOrdinaryImageModel(model);
  if (!isComplete) throw new UserRefusal('本次生成要求不完整，请补充说明后再试');
  const chosen = validateOrdinaryModelSelection(model, resolution, ratio);
  const settings = { model: chosen.model, resolution: chosen.resolution, ratio: chosen.ratio };
  return { kind, prompt: prompt.trim(), asset_ids: ids, count, ...settings };
}
