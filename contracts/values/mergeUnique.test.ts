/*
 * Checks that merging keeps every key once, even where the first value is null.
 */
import { expect, test } from 'vitest';
import { mergeUnique } from './mergeUnique';

test('merges tables and refuses a duplicate key', () => {
  expect(mergeUnique({ a: 1 }, { b: null })).toEqual({ a: 1, b: null });
  expect(() => mergeUnique({ a: null }, { b: 2 }, { a: 3 })).toThrow('Duplicate key: a');
});
