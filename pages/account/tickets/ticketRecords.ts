/*
 * Turns the service's ticket replies into records with a text in every field, and finds tickets
 * among them. `ticketRecords` is the base: the list shows its result, and the searches for a task,
 * a title or a pending recharge run over it. The task search depends on how the ticket diagnostics
 * write the local id, so label and line format have to change together. The first match wins in
 * the searches that return a single ticket, which makes the order of the reply matter.
 */
import { recordText } from '../../../contracts/values/fieldText';
import { localDateTimeText } from '../../../contracts/values/stamps';
import type { ApiClient } from '../../api/ApiClient';
import { objectRecordsFromPayload } from '../../api/taskReply';
import { RECHARGE_REQUEST_FIELDS, type RechargeBannerNotice } from '../pendingRechargeTicket';
import { TASK_ID_LABEL } from './ticketDiagnostics';

export const TICKET_TYPES = [
  { value: 'recharge', label: '充值提交' },
  { value: 'software_bug', label: '软件故障' },
  { value: 'generation_failed', label: '生成失败' },
  { value: 'billing_abnormal', label: '扣点异常' },
  { value: 'login_device_limited', label: '登录设备受限' },
  { value: 'consultation', label: '功能咨询' },
];

export interface TicketRecord {
  /**
   * Tells rows apart. Without an id it is made from the position, such as 'row-2', because the
   * placeholder in `id` can occur more than once.
   */
  key: string;
  id: string;
  typeLabel: string;
  title: string;
  status: string;
  latestReplyAt: string;
  summary: string;
  /**
   * More than display text: `ticketOfTask` searches it for the local task id.
   */
  content: string;
  /**
   * Falls back to the ticket's own id. It may hold the request's id within other text, such as
   * 'recharge-34' for the request '34', so compare it with `includes`.
   */
  requestId: string;
}

export interface TicketMessage {
  /**
   * The position in the reply. It stays with its message only as long as new ones are added at the
   * end.
   */
  key: number;
  sender: string;
  content: string;
}

/**
 * An unknown type is shown as the service sent it, and only an empty one becomes '工单'.
 */
export const ticketTypeLabel = (type: string): string =>
  TICKET_TYPES.find(({ value }) => value === type)?.label ?? (type || '工单');

export const ticketRecords = (reply: unknown): TicketRecord[] =>
  objectRecordsFromPayload(reply, ['tickets', 'items', 'records', 'list']).map((ticket, index) => {
    // The same fact may come under several names. Kept as '' when it is missing, so that `key` and
    // `id` below can each take their own substitute.
    const id = recordText(ticket, ['ticket_id', 'ticketId', 'id', 'number']);
    return {
      key: id || `row-${index}`,
      id: id || '未知工单',
      typeLabel: ticketTypeLabel(recordText(ticket, ['type'])),
      title: recordText(ticket, ['title'], '未命名工单'),
      status: recordText(ticket, ['status', 'state'], '处理中'),
      latestReplyAt: localDateTimeText(recordText(ticket, ['latest_reply_at', 'updated_at', 'updatedAt'])),
      summary: recordText(ticket, ['admin_summary', 'adminReplySummary', 'summary'], '-'),
      content: recordText(ticket, ['content', 'remark', 'description'], '工单详情以服务端返回为准。'),
      requestId: recordText(ticket, [...RECHARGE_REQUEST_FIELDS, 'id']),
    };
  });

/** A ticket about a failed task names it: see `failedTaskTicketContent`. */
export const ticketOfTask = (tickets: readonly TicketRecord[], taskId: string): TicketRecord | undefined =>
  tickets.find(({ content }) => content.includes(`${TASK_ID_LABEL}：${taskId}\n`));

/**
 * The title has to be equal, not just similar, and every ticket that bears it is returned. A
 * failed `listTickets` rejects and is left to the caller.
 */
export const ticketIdsByTitle = async (
  client: Pick<ApiClient, 'listTickets'>,
  title: string,
): Promise<string[]> =>
  ticketRecords(await client.listTickets())
    .filter((ticket) => ticket.title === title)
    .map(({ id }) => id);

export const ticketMessages = (reply: unknown): TicketMessage[] =>
  objectRecordsFromPayload(reply, ['messages', 'replies', 'comments', 'logs']).map((message, key) => ({
    key,
    sender: recordText(message, ['sender', 'author', 'role'], '回复'),
    content: recordText(message, ['content', 'message', 'text'], '-'),
  }));

/** By its number, else by its request, whose id a ticket may hold among other text. */
export const ticketOfPendingRecharge = (
  tickets: readonly TicketRecord[],
  { ticketId, requestId }: RechargeBannerNotice,
): TicketRecord | undefined =>
  tickets.find(({ id }) => id === ticketId) ??
  (requestId ? tickets.find((ticket) => ticket.requestId.includes(requestId)) : undefined);
