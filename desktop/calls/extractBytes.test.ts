/*
 * Checks that taking bytes out of a value and putting them back gives an equal value, and that
 * reinsertion throws for paths the value does not own and leaves text that is already there.
 */
import { expect, test } from 'vitest';
import { extractBytes, withBytes } from './extractBytes';

const isBytes = (value: object): value is Uint8Array => value instanceof Uint8Array;
const bytes = new Uint8Array([1, 2]);

test.each([
  ['the value itself', bytes],
  ['a field', { name: 'a', bytes }],
  ['items deep inside', [{ list: [1, { bytes }, null] }, bytes]],
  ['none at all', { list: [1, 'two', null], empty: {} }],
])('bytes survive extraction and reinsertion: %s', (_name, value) => {
  // When the value itself is bytes, `rest` is null and the single path is empty.
  const { value: rest, found } = extractBytes(value, isBytes);
  expect(withBytes(JSON.parse(JSON.stringify(rest)), found)).toEqual(value);
});

test.each([
  ['a prototype', ['__proto__']],
  ['a place that is not there', ['missing', 'deeper']],
])('bytes for %s are refused', (_name, path) => {
  expect(() => withBytes({ taken: 'text' }, [{ path, bytes }])).toThrow('does not have');
});

test('bytes replace nothing but a placeholder', () => {
  expect(withBytes({ taken: 'text' }, [{ path: ['taken'], bytes }])).toEqual({ taken: 'text' });
});
