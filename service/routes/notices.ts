import type { Route, SignedInCall } from '../http/Call';

export const noticeRoutes: Route[] = [
  { method: 'GET', path: '/client/notifications', form: 'wrappable', handle: list },
  { method: 'GET', path: '/client/announcements', form: 'wrappable', older: true, handle: list },
  { method: 'GET', path: '/client/system-notifications', form: 'wrappable', older: true, handle: list },
  { method: 'POST', path: '/client/notifications/read', form: 'wrappable', handle: markRead },
  {
    method: 'POST',
    path: '/client/notifications/read-all',
    form: 'wrappable',
    older: true,
    handle: markRead,
  },
  { method: 'POST', path: '/client/announcements/read', form: 'wrappable', older: true, handle: markRead },
  { method: 'GET', path: '/client/notifications/unread', form: 'wrappable', handle: ticketNotices },
  { method: 'GET', path: '/client/tickets/unread', form: 'wrappable', older: true, handle: ticketNotices },
  {
    method: 'GET',
    path: '/client/tickets/notifications',
    form: 'wrappable',
    older: true,
    handle: ticketNotices,
  },
  {
    method: 'POST',
    path: '/client/tickets/notifications/read',
    form: 'wrappable',
    older: true,
    handle: () => ({ success: true }),
  },
  {
    method: 'POST',
    path: '/client/tickets/read',
    form: 'wrappable',
    older: true,
    handle: () => ({ success: true }),
  },
];

function list({ state }: SignedInCall) {
  const items = state.notices.all;
  return { items, unread_count: items.filter((notice) => !notice.is_read).length };
}

function markRead({ state, body }: SignedInCall) {
  if (body.scope !== 'tickets') state.notices.read([body.notification_ids ?? []].flat().map(String));
  return { success: true };
}

function ticketNotices() {
  return { ticket_unread_count: 0 };
}
