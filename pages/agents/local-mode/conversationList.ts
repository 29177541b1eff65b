import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { asPlainObject } from '../../../contracts/values/records';
import { surroundings } from '../../base/surroundings';
import { writeVerified } from '../../base/writeVerified';
import type { AgentConversation } from '../conversation/AgentConversation';

function isConversation(value: unknown): value is AgentConversation {
  const { id, settings, messages, assets, runs, selectedAssetIds } = asPlainObject(value);
  return (
    typeof id === 'string' && !!settings && [messages, assets, runs, selectedAssetIds].every(Array.isArray)
  );
}

/** One bad element refuses the whole list, which stays stored as it is. */
export function readConversations(key: string): AgentConversation[] {
  try {
    const list = JSON.parse(surroundings.storage.getItem(key) || '[]');
    if (Array.isArray(list) && list.every(isConversation)) return list;
  } catch {
    // Refused below.
  }
  throw new UserRefusal('本地对话记录暂时无法读取，请保留记录后再重试');
}

export const writeConversations = (key: string, list: AgentConversation[]): void =>
  writeVerified(key, JSON.stringify(list), '对话保存失败，请释放本地空间后重试；本次操作未继续提交');
