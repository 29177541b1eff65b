/*
 * Runs the same records through three field readers to show what stops each search, then checks
 * the list reader and the test for plain records.
 */
import { expect, test } from 'vitest';
import { firstFieldText, firstPresentValue, recordText, textList } from './fieldText';
import { isPlainObject } from './records';

const fields = ['a', 'b', 'c'];

// In the first row the blank `a` ends `firstFieldText`, while the other two go on to the 0 in `b`.
test.each([
  [{ a: '  ', b: 0, c: 'x' }, '0', '', 0],
  [{ a: null, b: '', c: ' x ' }, 'x', 'x', ' x '],
  [{ a: Number.NaN, b: { toString: 1 }, c: true }, '-', '', Number.NaN],
  [{}, '-', '', undefined],
  [null, '-', '', undefined],
])('%j by each reader', (source, text, first, present) => {
  expect(recordText(source, fields, '-')).toBe(text);
  expect(firstFieldText(source, fields)).toBe(first);
  expect(firstPresentValue(source, fields)).toBe(present);
});

test('a list of texts drops blank entries', () => {
  // 0 is dropped here, although `recordText` accepts it.
  expect(textList([' x ', '', 5, 0, null, false, {}])).toEqual(['x', '5']);
  expect(textList('x')).toEqual([]);
});

test('files and dates are no plain records', () => {
  // `JSON.parse` makes `__proto__` an ordinary own key, so the prototype stays unchanged.
  expect([{}, JSON.parse('{"__proto__":{"a":1}}'), Object.create(null)].every(isPlainObject)).toBe(true);
  expect([new Blob([]), new Date(), new Map(), [], null, 'x'].some(isPlainObject)).toBe(false);
});
