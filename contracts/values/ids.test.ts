/*
 * Runs both id checks on the same values, so each row shows where the two rules part, then checks
 * how request ids compare.
 */
import { expect, test } from 'vitest';
import { isSafeAssetId, isSafeTaskId, sameRequestId } from './ids';

test.each([
  ['image_1:a-b.c', false, true],
  ['asset-1.png', true, true],
  ['_task', false, true],
  ['..', false, false],
  ['a/b', false, false],
  ['a b', false, false],
  ['a\n', false, false],
  ['V2_1', true, false],
  ['_reserve_1', false, false],
  ['a'.repeat(121), true, false],
  [7, false, false],
])('%j: safe as asset id %s, as task id %s', (id, asAsset, asTask) => {
  expect(isSafeAssetId(id)).toBe(asAsset);
  // `V2_1` fails only here, because the reserved prefixes match in any letter case.
  expect(isSafeTaskId(id)).toBe(asTask);
});

test('a missing id equals no other id', () => {
  expect(sameRequestId(' a', 'a ')).toBe(true);
  expect(sameRequestId('', '')).toBe(false);
  expect(sameRequestId(undefined, undefined)).toBe(false);
});
