/*
 * Drives sign-in and sign-out through the bridge channels against a local test service.
 * `accountHost` queues the service's answers, so a test can sign in again or navigate while a
 * token check is still pending, and then release the answers one by one. Outcomes are read from
 * the call's result and from `platformAccounts.snapshot`. The last two tests use services that
 * answer at once, to count how often a check is repeated.
 */
import { expect, test, vi } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { testCloudHost, testService } from './testing/testService';

// Waits taken from this module end at once. Vitest lifts the call above the imports, so modules
// loaded there get the replacement too.
vi.mock('node:timers/promises', () => ({ setTimeout: async () => {} }));

const { bind, clear } = channels.platformAccountSession;

/** Accounts 7 and 8 have the tokens "seven" and "eight"; every answer waits for `answer`. */
async function accountHost() {
  const waiting: (() => void)[] = [];
  const service = await testService((request, response) => {
    // An unknown token leaves `id` undefined, which gives status 401 and a reply without
    // `actor_user_id`.
    const id = { 'Bearer seven': 7, 'Bearer eight': 8 }[request.headers.authorization ?? ''];
    const reply = { code: 0, data: { actor_user_id: id } };
    waiting.push(() => response.writeHead(id ? 200 : 401).end(JSON.stringify(reply)));
  });
  const host = testCloudHost(service);
  const answer = async () => {
    // The request arrives some time after `host.call`, so the queue may still be empty. The oldest
    // waiting answer is released first.
    await expect.poll(() => waiting.length).toBeGreaterThan(0);
    waiting.shift()?.();
  };
  const { page } = host.desktop.mainWindow;
  return { host, page, answer, accounts: host.cloud.platformAccounts };
}

test('the login is bound to the window until it signs out or shows another document', async () => {
  const { host, page, answer, accounts } = await accountHost();
  const bound = host.call(bind, 'seven');
  await answer();
  expect(await bound).toEqual({ ok: true });
  const snapshot = accounts.snapshot(page);
  expect(snapshot).toEqual({ actorId: 7, accountScope: 'actor-7' });
  if (!snapshot) return;

  expect(await accounts.withSession(page, snapshot, ({ accessToken }) => accessToken)).toBe('seven');
  // Signing in again to the same account invalidates work started under the first login.
  const operation = accounts.withSession(page, snapshot, async ({ assertCurrent }) => {
    const again = host.call(bind, 'seven');
    // The second check is unanswered at this point: a new sign-in ends the old session when it
    // starts, not when it succeeds.
    expect(assertCurrent).toThrow('SESSION_STALE');
    await answer();
    await again;
    // The callback succeeds, yet the promise rejects below, because `withSession` discards a
    // result that arrives after its session has ended.
    return 'result';
  });
  await expect(operation).rejects.toThrow('SESSION_STALE');

  expect(await host.call(clear)).toEqual({ ok: true });
  expect(accounts.snapshot(page)).toBeNull();
});

test('the later of two sign-ins wins, whichever is answered first', async () => {
  const { host, page, answer, accounts } = await accountHost();
  const first = host.call(bind, 'seven');
  const second = host.call(bind, 'eight');
  await answer();
  await answer();
  expect([await first, await second]).toEqual([{ ok: false, code: 'SESSION_STALE' }, { ok: true }]);
  expect(accounts.snapshot(page)?.actorId).toBe(8);
});

test('untrusted senders can neither bind nor keep a login', async () => {
  const { host, page, answer, accounts } = await accountHost();
  const untrusted = { ok: false, code: 'UNTRUSTED_SENDER' };
  expect(await host.callFromFrame(bind, 'seven')).toEqual(untrusted);
  expect(await host.callFromFrame(clear)).toEqual(untrusted);

  const refused = host.call(bind, 'wrong');
  await answer();
  expect(await refused).toEqual({ ok: false, code: 'ACCOUNT_ME_REFUSED' });

  const left = host.call(bind, 'seven');
  // The page leaves while its token is being checked. The token is good, but the sender is no
  // longer trusted, so no binding may remain.
  host.navigate('elsewhere');
  await answer();
  expect(await left).toEqual(untrusted);
  expect(accounts.snapshot(page)).toBeNull();

  expect(await testCloudHost().call(bind, 'seven')).toEqual({ ok: false, code: 'INVALID_CONFIGURATION' });
});

test('a login whose check is lost is checked again, however long the service is away', async () => {
  // Status 0 drops the connection. At the first 200 one status is still left, so the body carries
  // code 500 and must be tried again. Only the 26th request finds the list empty and gets the
  // account.
  const statuses = [0, 502, 429, 408, ...Array(20).fill(503), 200, 200];
  const service = await testService((_request, response) => {
    const status = statuses.shift();
    const reply = statuses.length > 0 ? { code: 500, message: '系统繁忙' } : { actor_user_id: 7 };
    if (status) response.writeHead(status).end(JSON.stringify(reply));
    else response.destroy();
  });
  expect(await testCloudHost(service).call(bind, 'seven')).toEqual({ ok: true });
});

test('a login that the service refuses with status 200 is not checked again and again', async () => {
  // The second reply would let the login succeed, so a repeated check would show up as `{ ok: true
  // }`.
  const replies = [{ code: 40101, message: '登录已过期' }, { actor_user_id: 7 }];
  const service = await testService((_request, response) => response.end(JSON.stringify(replies.shift())));
  expect(await testCloudHost(service).call(bind, 'seven')).toEqual({ ok: false, code: 'ACCOUNT_ME_INVALID' });
});
