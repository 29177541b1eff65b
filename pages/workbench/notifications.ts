import { contentFieldText, recordText } from '../../contracts/values/fieldText';
import { navigablePageKey, type PageKey } from '../../contracts/values/pages';
import { asPlainObject, type PlainRecord, record } from '../../contracts/values/records';
import { localIsoWithOffset, parseServerTime } from '../../contracts/values/stamps';

export type NotificationKind = 'ticket' | 'announcement' | 'system' | 'notice';

export interface ClientNotification {
  id: string;
  kind: NotificationKind;
  title: string;
  content: string;
  /** As the service sent it. */
  createdAt: string;
  read: boolean;
  actionPage?: PageKey;
  actionUrl: string;
  priority: string;
}

/** Represents a ticket reply when the service's list has no unread ticket notification. */
export const ticketReplyNotification: ClientNotification = {
  id: 'ticket-reply',
  kind: 'ticket',
  title: '工单有新回复',
  content: '管理员已回复你的工单，请到工单中心查看。',
  createdAt: '',
  read: false,
  actionPage: 'tickets',
  actionUrl: '',
  priority: '',
};

const LIST_FIELDS = ['items', 'notifications', 'announcements', 'notices', 'messages'];

function entriesOf(reply: unknown): PlainRecord[] {
  const fields = asPlainObject(reply);
  const lists = [
    reply,
    ...[fields, asPlainObject(fields.data)].flatMap((at) => LIST_FIELDS.map((name) => at[name])),
  ];
  const list = lists.find(Array.isArray) ?? [];
  return list.filter((entry) => record(entry));
}

function kindOf(text: string): NotificationKind {
  if (/ticket|工单/i.test(text)) return 'ticket';
  if (/announce|bulletin|公告/i.test(text)) return 'announcement';
  return /system|系统/i.test(text) ? 'system' : 'notice';
}

function isRead(entry: PlainRecord): boolean {
  if (recordText(entry, ['read_at', 'readAt'])) return true;
  const flag = [entry.is_read, entry.isRead, entry.read].find(
    (value) => typeof value === 'boolean' || (typeof value === 'string' && value.trim() !== ''),
  );
  return typeof flag === 'string' ? /^(?:1|true|yes|read|已读)$/i.test(flag.trim()) : flag === true;
}

/** Normalises the notification list, accepting all known shapes and field names. */
export function normalizeNotifications(reply: unknown): ClientNotification[] {
  return entriesOf(reply).map((entry, position) => {
    const kind = kindOf(recordText(entry, ['type', 'kind', 'scope', 'category']));
    const createdAt = recordText(entry, [
      'created_at',
      'createdAt',
      'published_at',
      'publishedAt',
      'time',
      'created',
    ]);
    const title = recordText(
      entry,
      ['title', 'subject', 'name'],
      kind === 'ticket' ? '工单有新回复' : '系统通知',
    );
    const actionPage =
      navigablePageKey(
        recordText(entry, ['action_page', 'actionPage', 'page', 'target_page', 'targetPage']),
      ) ?? (kind === 'ticket' ? 'tickets' : undefined);
    return {
      id: recordText(
        entry,
        ['id', 'notification_id', 'notice_id', 'message_id'],
        `${kind}_${position}_${createdAt || title}`,
      ),
      kind,
      title,
      content: recordText(entry, ['content', 'body', 'message', 'summary', 'description']),
      createdAt,
      read: isRead(entry),
      ...(actionPage && { actionPage }),
      actionUrl: recordText(entry, ['action_url', 'actionUrl', 'url', 'link']),
      priority: recordText(entry, ['priority', 'level']),
    };
  });
}

/** The first of the fields that holds a number, not below 0. */
function countIn(source: unknown, names: readonly string[]): number | undefined {
  const fields = asPlainObject(source);
  for (const name of names) {
    const text = contentFieldText(fields[name]);
    if (text !== '' && Number.isFinite(Number(text))) return Math.max(0, Number(text));
  }
  return undefined;
}

const UNREAD_FIELDS = [
  'unread_count',
  'unreadCount',
  'notification_unread_count',
  'notificationUnreadCount',
  'count',
];

export function readNotificationUnreadCount(reply: unknown, list: readonly ClientNotification[]): number {
  return (
    countIn(reply, UNREAD_FIELDS) ??
    countIn(asPlainObject(reply).data, UNREAD_FIELDS) ??
    list.filter(({ read }) => !read).length
  );
}

export function readTicketUnreadCount(reply: unknown): number {
  const count = countIn(reply, [
    'ticket_unread_count',
    'unread_ticket_count',
    'ticketUnreadCount',
    'unreadCount',
    'unread_count',
    'count',
  ]);
  const { items, notifications } = asPlainObject(reply);
  return count ?? [items, notifications].find(Array.isArray)?.length ?? 0;
}

const KIND_LABELS: Readonly<Record<string, string>> = {
  announcement: '公告',
  ticket: '工单',
  system: '系统',
};

export const notificationKindLabel = (kind: string): string => KIND_LABELS[kind] ?? '通知';

export function notificationTimeLabel(createdAt: string): string {
  if (!createdAt) return '刚刚';
  const time = parseServerTime(createdAt);
  // 12/26 09:05
  return time
    ? localIsoWithOffset(new Date(time)).slice(5, 16).replace('-', '/').replace('T', ' ')
    : createdAt;
}
