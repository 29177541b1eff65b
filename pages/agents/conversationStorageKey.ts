import { UserRefusal } from '../../contracts/errors/customerMessage';

/** The base of the agent's storage keys for an account scope, or in preview for any named actor. */
export function conversationStorageKey(actor: string, isPreview = false): string {
  if (isPreview ? !actor : !/^actor-[1-9]\d*$/.test(actor)) throw new UserRefusal('请先登录后再使用 Agent');
  return `orvx-agent-v1:${isPreview ? 'preview' : 'account'}:${actor}`;
}

/** Where a hand-off from the canvas waits for the agent page, in the window's own storage. */
export const handoffStorageKey = (accountScope: string): string =>
  `${conversationStorageKey(accountScope)}:handoff`;
