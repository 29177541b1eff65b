import type { BusinessMode } from '../../../contracts/values/businessMode';
import { paidCalls } from '../../../contracts/values/paidCalls';
import type { AccountScope } from '../../base/accountScope';
import { createJournal } from '../../base/createJournal';
import { surroundings } from '../../base/surroundings';
import type { AgentMessageRequest } from './agentRuntimeClient';

export interface AgentPendingMessage {
  conversationId: string;
  body: AgentMessageRequest;
  /** Stand for the references, which get another address with each upload. A stored message can lack them. */
  files?: readonly string[];
  sentAt?: number;
  /** Of the page that sent it, whose folder gets the results. Another page may find the turn. */
  businessMode?: BusinessMode;
}

/** Messages that may have reached the service. They are looked up by their id and never sent again. */
export const pendingMessages = createJournal<AgentPendingMessage>({
  key: ({ accountScope }) => `orvx-agent-pending-v1:${accountScope}`,
  idOf: ({ body }) => body.client_request_id,
  validate: ({ conversationId, body }) =>
    [conversationId, body.client_request_id, body.text].every((value) => typeof value === 'string'),
  limit: { characters: 500_000 },
  messages: {
    unreadable: '待确认的消息记录无法读取，消息未发送；请联系客服',
    full: '待确认的消息过多，消息未发送；请稍后再试',
    notSaved: '消息记录保存失败，请释放本地空间后重试；消息未发送',
    accountSwitched: '登录状态已改变，请重新打开 Agent',
  },
});

/** For those who can do without the journal: none when it is unreadable. */
export function readableMessages(scope: AccountScope): AgentPendingMessage[] {
  try {
    return pendingMessages.read(scope);
  } catch {
    return [];
  }
}

/** The messages that never reached the service, if it doesn't list them when it is asked now. */
export function overdueMessages(scope: AccountScope): string[] {
  const isOverdue = ({ sentAt = Infinity }: AgentPendingMessage) =>
    surroundings.now() - sentAt > paidCalls.others.lostAfterMs;
  return readableMessages(scope)
    .filter(isOverdue)
    .map(({ body }) => body.client_request_id);
}
