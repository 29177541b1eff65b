/*
 * Checks that hostile or malformed request addresses give either null or a path inside the pages
 * folder, joined by Windows rules whatever system runs the test.
 */
import { win32 } from 'node:path';
import { expect, test } from 'vitest';
import { filePath } from './servePages';

test.each([
  ['/', 'C:\\app\\pages\\index.html'],
  ['/assets/a%20b.js?v=1', 'C:\\app\\pages\\assets\\a b.js'],
  ['/..%2f..%2fx', 'C:\\app\\pages\\x'],
  ['/%2f..%2f..%2f..%2fx', 'C:\\app\\pages\\x'],
  ['/..%5c..%5cx', null],
  ['/index.html::$DATA', null],
  ['/a%00', null],
  ['/%e0', null],
])('%s stays inside the folder, also by Windows rules', (address, expected) => {
  const path = filePath(address);
  expect(path && win32.join('C:\\app\\pages', path)).toBe(expected);
});
