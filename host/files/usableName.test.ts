/*
 * Checks both name rules for Windows, and that Linux leaves the same input unchanged.
 */
import { expect, test } from 'vitest';
import { reachablePath, usableName } from './usableName';

// A device name counts only when a dot, spaces before a dot, or the end follows, so `CONTROL` and
// `COM10` stay. Of several trailing dots, replacing the last is enough.
test.each([
  ['CON', 'CON_'],
  ['nul.png', 'nul_.png'],
  ['COM1 .tar.gz', 'COM1_ .tar.gz'],
  ['新品...', '新品.._'],
  ['新品 ', '新品_'],
  ['CONTROL.png', 'CONTROL.png'],
  ['COM10', 'COM10'],
  ['新品..png', '新品..png'],
])('"%s" becomes "%s" on Windows only', (name, onWindows) => {
  expect(usableName(name, 'win32')).toBe(onWindows);
  expect(usableName(name, 'linux')).toBe(name);
});

test.each([
  ['D:\\杯子 12 oz.\\新品 . ', 'D:\\杯子 12 oz\\新品'],
  ['\\\\nas.local\\图片\\a.b\\.c', '\\\\nas.local\\图片\\a.b\\.c'],
  ['D:\\', 'D:\\'],
])('the typed folder "%s" is "%s" on Windows only', (path, onWindows) => {
  expect(reachablePath(path, 'win32')).toBe(onWindows);
  expect(reachablePath(path, 'linux')).toBe(path);
});
