/*
 * Checks how long closed cards stay hidden, for which account, and which stored entries survive
 * reading. Each test starts signed in as account 1 with a fake clock at NOW. Reading depends on
 * both, so the tests move the clock or switch the account and read again.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, currentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { dismissedTaskIds, dismissTaskCard, readDismissedTaskCards } from './dismissedTaskCards';

const HOUR = 3_600_000;
const NOW = Date.parse('2026-12-26T08:00:00.000Z');

beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
});

test('closed cards stay away for 48 hours, for the account that closed them', () => {
  const scope = currentAccountScope();
  expect(dismissTaskCard('a', scope)).toBe(true);
  // The limit is inclusive: an age of exactly 48 hours still hides the card, one millisecond more
  // doesn't.
  vi.setSystemTime(NOW + 48 * HOUR);
  expect([...dismissedTaskIds(scope)]).toEqual(['a']);
  vi.setSystemTime(NOW + 48 * HOUR + 1);
  expect(dismissedTaskIds(scope).size).toBe(0);

  const other = beginAccountScope({ actor_user_id: 2 });
  expect(dismissedTaskIds(other).size).toBe(0);
  // Account 2 is signed in by now, so the older scope can no longer write.
  expect(dismissTaskCard('a', scope)).toBe(false);
  expect(readDismissedTaskCards(beginAccountScope(), NOW)).toEqual([]);
});

test('keeps the newest 500, one an id, and passes over what is wrong', () => {
  const scope = currentAccountScope();
  const stored = [
    { id: 'later', at: NOW + 1 },
    { id: 'twice', at: NOW - 2 },
    { id: 'twice', at: NOW - 1 },
    { id: 'x'.repeat(201), at: NOW },
    { id: 'undated', at: '1' },
    ...Array.from({ length: 500 }, (_, place) => ({ id: `card-${place}`, at: NOW - 10 - place })),
  ];
  surroundings.storage.setItem(scopedStorageKey('orvx.generation.dismissed.v1'), JSON.stringify(stored));
  const read = readDismissedTaskCards(scope, NOW);
  expect(read.slice(0, 2)).toEqual([
    { id: 'twice', at: NOW - 1 },
    { id: 'card-0', at: NOW - 10 },
  ]);
  // Reading gave 500 of the 501 valid entries: twice, then card-0 to card-498. The new one goes in
  // front and pushes card-498 out.
  dismissTaskCard('new', scope);
  const kept = dismissedTaskIds(scope);
  expect([kept.size, kept.has('new'), kept.has('card-498'), kept.has('card-497')]).toEqual([
    500,
    true,
    false,
    true,
  ]);
  expect(dismissTaskCard('x'.repeat(201), scope)).toBe(false);
});
