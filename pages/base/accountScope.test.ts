/*
 * Checks how sign-ins, ids and profile replies are tied to an account. The current scope outlives
 * a single test, so the second test depends on no sign-in having happened before it.
 */
import { expect, test } from 'vitest';
import { type AccountSession, mergeSessionProfile } from '../api/AccountSession';
import {
  accountScopeOf,
  beginAccountScope,
  bindIdToAccountScope,
  boundAccountScopeOfId,
  currentAccountScope,
  isCurrentAccountScope,
  scopedStorageKey,
} from './accountScope';

const session: AccountSession = { access_token: 'a', actor_user_id: 42, today_used: 1 };

// Ids are not converted, so the string '42' fails too. The large number is 2 ** 53, one above the
// largest safe integer.
test.each(['42', 0, -5, 1.5, 9_007_199_254_740_992, undefined])('%j names no account', (actor_user_id) => {
  expect(accountScopeOf({ actor_user_id })).toBe('');
});

test('the same account signed in again is another scope', () => {
  expect(isCurrentAccountScope(currentAccountScope())).toBe(false);
  const first = beginAccountScope(session);
  const second = beginAccountScope(session);
  expect(second.accountScope).toBe(first.accountScope);
  // Both records name the same account; only the identity of the record tells them apart.
  expect([first, second].map(isCurrentAccountScope)).toEqual([false, true]);
  expect(scopedStorageKey('k', first)).toBe('k:account:actor-42');
  expect(scopedStorageKey('k', beginAccountScope())).toBe('k:account:unclaimed-session');
});

test('a batch line has the same owner as its batch', () => {
  bindIdToAccountScope('batch-17-ab', 'actor-42');
  expect(boundAccountScopeOfId('batch-17-ab-3')).toBe('actor-42');
  // Trailing numbers are cut one at a time, first -12 and then -3, until a bound id is found.
  expect(boundAccountScopeOfId('batch-17-ab-3-12')).toBe('actor-42');
  expect(boundAccountScopeOfId('other-3')).toBe('');
});

test('a reply about the account never replaces its login, nor enters another account', () => {
  const scope = beginAccountScope(session);
  const reply = { access_token: 'stolen', today_used: 2 };
  expect(mergeSessionProfile(session, reply, scope)).toEqual({ ...session, today_used: 2 });
  expect(mergeSessionProfile(session, { ...reply, actor_user_id: 7 }, scope)).toBe(session);
  expect(mergeSessionProfile(session, { ...reply, actor_user_id: null }, scope)).toBe(session);
  // Even the same account makes the earlier `scope` outdated, so its reply is now ignored.
  beginAccountScope(session);
  expect(mergeSessionProfile(session, reply, scope)).toBe(session);
});
