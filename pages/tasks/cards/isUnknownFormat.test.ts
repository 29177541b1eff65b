/*
 * Builds preview addresses from file paths and checks that a .bin ending alone counts as unknown.
 */
import { expect, test } from 'vitest';
import { isUnknownFormat } from './isUnknownFormat';

test.each([
  ['/图片/杯子_01.bin', true],
  ['C:\\1.bin', true],
  ['/bin.png', false],
])('the saved file %s is of an unknown format: %s', (path, expected) => {
  // btoa takes only Latin-1, so the path becomes UTF-8 bytes first.
  const encoded = btoa(String.fromCharCode(...new TextEncoder().encode(path)));
  const address = encoded.replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '');
  expect(isUnknownFormat(`orvx-local://preview/${address}`)).toBe(expected);
  expect(isUnknownFormat('orvx-local://preview/a')).toBe(false);
});
