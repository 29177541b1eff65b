/*
 * Serves notices and ticket replies, each with an unread count and a way to mark them read.
 * Several older paths lead to the same handlers, so a change to a handler reaches all of its
 * paths. Notices are read from the shared state without regard to the account, while tickets are
 * listed per account.
 */
import { ticketsOf } from '../account/Tickets';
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
    handle: markTicketsRead,
  },
  {
    method: 'POST',
    path: '/client/tickets/read',
    form: 'wrappable',
    older: true,
    handle: markTicketsRead,
  },
];

function list({ state }: SignedInCall) {
  const items = state.notices.all;
  // Counted afresh on each call, so it agrees with the items sent beside it.
  return { items, unread_count: items.filter((notice) => !notice.is_read).length };
}

function markRead(call: SignedInCall) {
  // The notice route can also mark tickets: this scope hands the call over and leaves the notices
  // untouched.
  if (call.body.scope === 'tickets') return markTicketsRead(call);
  // Takes one id or a list: 7 becomes `['7']`, `[7, 8]` becomes `['7', '8']`, and a missing field
  // becomes an empty list.
  call.state.notices.read([call.body.notification_ids ?? []].flat().map(String));
  return { success: true };
}

function markTicketsRead({ state, account }: SignedInCall) {
  // Changes the listed tickets in place, and `ticketNotices` counts the same flag.
  for (const ticket of ticketsOf(state).list(account)) ticket.unread = false;
  return { success: true };
}

function ticketNotices({ state, account }: SignedInCall) {
  const tickets = ticketsOf(state).list(account);
  return { ticket_unread_count: tickets.filter(({ unread }) => unread).length };
}
