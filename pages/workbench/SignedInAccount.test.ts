import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { beginAccountScope } from '../base/accountScope';
import type { ClientNotification } from './notifications';
import { SignedInAccount } from './SignedInAccount';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const quiet = async () => ({});

function signIn(calls: Record<string, unknown> = {}, session = {}) {
  const account = { access_token: 't', actor_user_id: 1, ...session };
  const client = {
    fetchQuota: vi.fn(quiet),
    checkSession: vi.fn(quiet),
    fetchNotifications: vi.fn(quiet),
    markNotificationsRead: vi.fn(quiet),
    fetchTicketNoticeState: vi.fn(quiet),
    markTicketNoticesRead: vi.fn(quiet),
    ...calls,
  };
  const onExpired = vi.fn();
  const signedIn = new SignedInAccount({
    session: account,
    scope: beginAccountScope(account),
    client,
    onExpired,
  });
  signedIn.start();
  return { signedIn, client, onExpired };
}

it('coalesces a hundred balance refreshes into two sequential requests', async () => {
  let running = 0;
  let most = 0;
  const fetchQuota = vi.fn(async () => {
    running += 1;
    most = Math.max(most, running);
    await new Promise((done) => setTimeout(done, 50));
    running -= 1;
    return { image_remaining_balance: fetchQuota.mock.calls.length };
  });
  const { signedIn } = signIn({ fetchQuota });
  for (let wish = 0; wish < 100; wish += 1) void signedIn.refreshQuota();
  await vi.advanceTimersByTimeAsync(500);
  expect(fetchQuota).toHaveBeenCalledTimes(2);
  expect(most).toBe(1);
  expect(signedIn.getState()).toMatchObject({
    quotaRefreshing: false,
    session: { image_remaining_balance: 2 },
  });
});

it.each([
  [30, 60],
  [undefined, 300],
  [600, 600],
  [5e9, 86_400],
])('asked to check after %s seconds, checks the login every %s', async (wished, seconds) => {
  const { client } = signIn({}, { next_check_after_seconds: wished });
  await vi.advanceTimersByTimeAsync(seconds * 1000 - 1);
  expect(client.checkSession).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(client.checkSession).toHaveBeenCalledTimes(1);
});

it('adopts a new interval from the service', async () => {
  const { client } = signIn({ checkSession: vi.fn(async () => ({ next_check_after_seconds: 60 })) });
  await vi.advanceTimersByTimeAsync(360_000);
  expect(client.checkSession).toHaveBeenCalledTimes(2);
});

it('ends with the login, and says why', async () => {
  const { signedIn, onExpired } = signIn({
    fetchQuota: () => Promise.reject(new Error('登录状态已失效，请重新登录后重试')),
  });
  await signedIn.refreshQuota();
  expect(onExpired).toHaveBeenCalledWith('登录状态已失效，请重新登录后重试');
});

it('does not sign out the next account when its own login turns out to have ended', async () => {
  let fail = (_: Error) => {};
  const { signedIn, onExpired } = signIn({ fetchQuota: () => new Promise((_, reject) => (fail = reject)) });
  const refresh = signedIn.refreshQuota();
  signIn();
  fail(new Error('登录状态已失效，请重新登录后重试'));
  await refresh;
  expect(onExpired).not.toHaveBeenCalled();
});

it('shows an answered ticket everywhere but in the ticket centre, which loads it', async () => {
  const replies = { unread_count: 2 };
  const { signedIn, client } = signIn({ fetchTicketNoticeState: vi.fn(async () => replies) });
  signedIn.showPage('dashboard');
  await vi.advanceTimersByTimeAsync(0);
  expect(signedIn.getState()).toMatchObject({ ticketReplyNotice: true, ticketReplyNoticeClosed: false });
  signedIn.closeTicketReplyNotice();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(signedIn.getState()).toMatchObject({ ticketReplyNotice: true, ticketReplyNoticeClosed: true });
  expect(client.fetchQuota).toHaveBeenCalledTimes(1);
  replies.unread_count = 3;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(signedIn.getState().ticketReplyNoticeClosed).toBe(false);
  // A recharge may have been credited.
  expect(client.fetchQuota).toHaveBeenCalledTimes(2);

  signedIn.showPage('tickets');
  expect(signedIn.getState()).toMatchObject({ ticketReplyNotice: false, ticketAnswers: 1 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(signedIn.getState()).toMatchObject({ ticketReplyNotice: false, ticketAnswers: 2 });
  // The ticket centre does so, once they are on screen.
  expect(client.markTicketNoticesRead).not.toHaveBeenCalled();
});

it('marks one notice or all as read, even when the service refuses', async () => {
  const { signedIn, client } = signIn({
    fetchNotifications: async () => ({ items: ['a', 'b'].map((id) => ({ id, title: id })) }),
    markNotificationsRead: vi.fn(() => Promise.reject(new Error('offline'))),
  });
  await signedIn.refreshNotifications();
  signedIn.markRead(signedIn.getState().notifications[0] as ClientNotification);
  expect(signedIn.getState()).toMatchObject({
    notifications: [{ read: true }, { read: false }],
    unreadCount: 1,
  });
  await signedIn.markAllRead();
  expect(signedIn.getState()).toMatchObject({
    notifications: [{ read: true }, { read: true }],
    unreadCount: 0,
  });
  expect(client.markNotificationsRead.mock.calls).toEqual([[['a']], []]);
  expect(client.markTicketNoticesRead).toHaveBeenCalledOnce();
});

it('keeps notices read that were marked while they were being loaded', async () => {
  const items = [{ id: 'a', title: 'a', read: false }];
  const { signedIn } = signIn({
    fetchNotifications: async () => ({ items: structuredClone(items) }),
    markNotificationsRead: async () => void Object.assign(items[0] ?? {}, { read: true }),
  });
  const loading = signedIn.refreshNotifications();
  await signedIn.markAllRead();
  await loading;
  expect(signedIn.getState()).toMatchObject({ notifications: [{ read: true }], unreadCount: 0 });
});

it('keeps an answered ticket read that was marked while the answers were being counted', async () => {
  let answer = (_reply: unknown) => {};
  const { signedIn } = signIn({ fetchTicketNoticeState: () => new Promise((done) => (answer = done)) });
  signedIn.showPage('dashboard');
  await signedIn.markAllRead();
  answer({ unread_count: 1 });
  await vi.advanceTimersByTimeAsync(0);
  expect(signedIn.getState().ticketReplyNotice).toBe(false);
});

it('reports a failed notice load only when the user asked for it', async () => {
  const { signedIn } = signIn({ fetchNotifications: () => Promise.reject(new Error('network_error')) });
  await vi.advanceTimersByTimeAsync(0);
  expect(signedIn.getState().notificationError).toBe('');
  await signedIn.refreshNotifications();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(signedIn.getState()).toMatchObject({
    notificationError: '暂时无法读取通知，请稍后重试',
    notificationLoading: false,
  });
});

it('refreshes a balance that could not be read in an outage once the service answers again', async () => {
  const fetchQuota = vi.fn(async () => ({ image_remaining_balance: 5 }));
  const { signedIn } = signIn({ fetchQuota });
  fetchQuota.mockRejectedValueOnce(new Error('network_error'));
  await signedIn.refreshQuota();
  expect(signedIn.getState().quotaRefreshFailed).toBe(true);
  await vi.advanceTimersByTimeAsync(180_000);
  expect(signedIn.getState()).toMatchObject({
    quotaRefreshFailed: false,
    session: { image_remaining_balance: 5 },
  });
  expect(fetchQuota).toHaveBeenCalledTimes(2);
});
