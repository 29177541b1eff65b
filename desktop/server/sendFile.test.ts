import { expect, test } from 'vitest';
import { requestedRange } from './sendFile';

test.each([
  [undefined, [0, 99]],
  ['bytes=0-', [0, 99]],
  ['bytes=10-19', [10, 19]],
  ['bytes=90-200', [90, 99]],
  ['bytes=-10', [90, 99]],
  ['bytes=-500', [0, 99]],
  ['bytes=100-', null],
  ['bytes=20-10', null],
  ['bytes=-', [0, 99]],
  ['bytes=0-1,5-6', [0, 99]],
])('of 100 bytes, %s asks for %j', (header, range) => {
  expect(requestedRange(header, 100)).toEqual(range);
});
