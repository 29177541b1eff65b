/*
 * Checks that a lock or signature can't be taken twice before its release, and that a request id
 * is reused only for the same form. The signatures differ in their outer spaces on purpose,
 * because the guards compare them trimmed.
 */
import { expect, test } from 'vitest';
import {
  acquireSubmitLock,
  claimSubmitSignature,
  releaseSubmitLock,
  releaseSubmitSignature,
  requestIdentityForSignature,
} from './submitGuards';

test('the lock and a signature are held by one submission until released', () => {
  const [lock, inFlight] = [{ locked: false }, new Set<string>()];
  // Both guards are tried whatever the first one answers, so the second `take` shows two
  // independent refusals.
  const take = (signature: string) => [acquireSubmitLock(lock), claimSubmitSignature(inFlight, signature)];
  expect([take(' a '), take('a')]).toEqual([
    [true, true],
    [false, false],
  ]);
  releaseSubmitLock(lock);
  releaseSubmitSignature(inFlight, 'a ');
  expect(take('a')).toEqual([true, true]);
  expect(() => take(' ')).toThrow('signature_required');
});

test.each([
  [{ signature: 'a', clientRequestId: 'earlier' }, 'earlier'],
  [{ signature: 'a', clientRequestId: ' ' }, 'minted'],
  [{ signature: 'b', clientRequestId: 'earlier' }, 'minted'],
])('after %j the form gets the id %s', (previous, clientRequestId) => {
  expect(requestIdentityForSignature(previous, ' a', () => ' minted')).toEqual({
    signature: 'a',
    clientRequestId,
  });
});
