import { expect, it } from 'vitest';
import {
  normalizeNotifications,
  notificationTimeLabel,
  readNotificationUnreadCount,
  readTicketUnreadCount,
} from './notifications';

it('finds the list wherever the service puts it', () => {
  const one = { id: 7, title: '维护通知' };
  for (const reply of [[one], { notices: [one] }, { items: null, data: { messages: ['x', one] } }]) {
    expect(normalizeNotifications(reply)).toMatchObject([{ id: '7', title: '维护通知', kind: 'notice' }]);
  }
  expect(normalizeNotifications('nothing')).toEqual([]);
});

it('fills in defaults for a sparse ticket notice', () => {
  expect(normalizeNotifications([{}, { type: 'Support-Ticket', time: '2026-12-26 10:00' }])[1]).toEqual({
    id: 'ticket_1_2026-12-26 10:00',
    kind: 'ticket',
    title: '工单有新回复',
    content: '',
    createdAt: '2026-12-26 10:00',
    read: false,
    actionPage: 'tickets',
    actionUrl: '',
    priority: '',
  });
});

it.each([
  [{ read_at: '2026-12-26' }, true],
  [{ is_read: false, read: true }, false],
  [{ is_read: 1, read: ' 已读 ' }, true],
  [{ read: 'no' }, false],
  [{}, false],
])('reads %o as read: %s', (entry, read) => {
  expect(normalizeNotifications([entry])[0]?.read).toBe(read);
});

it('counts what is unread', () => {
  const list = normalizeNotifications([{ read: true }, { read: false }, {}]);
  expect(readNotificationUnreadCount({ unread_count: ' ', data: { count: '5' } }, list)).toBe(5);
  expect(readNotificationUnreadCount({ unread_count: -3 }, list)).toBe(0);
  expect(readNotificationUnreadCount({}, list)).toBe(2);
  expect(readTicketUnreadCount({ items: [1, 2] })).toBe(2);
  expect(readTicketUnreadCount({ data: { count: 4 } })).toBe(0);
});

it('formats a time, or shows the raw text', () => {
  expect(notificationTimeLabel(new Date(2026, 11, 26, 9, 5).toISOString())).toBe('12/26 09:05');
  expect(notificationTimeLabel('昨天')).toBe('昨天');
  expect(notificationTimeLabel('')).toBe('刚刚');
});
