/*
 * Pins where the three readers part ways: "cross_border" is sent as domestic, since
 * `wireBusinessMode` keeps the underscore, but is read as cross-border, and the history form
 * rewrites only the exact text "cross".
 */
import { expect, test } from 'vitest';
import { clientBusinessMode, normalizeHistoryBusinessMode, wireBusinessMode } from './businessMode';

test.each([
  ['crossBorder', 'cross', 'crossBorder', 'crossBorder'],
  ['cross', 'cross', 'crossBorder', 'crossBorder'],
  ['cross_border', 'domestic', 'crossBorder', 'cross_border'],
  ['跨境店铺', 'cross', 'crossBorder', '跨境店铺'],
  [undefined, 'domestic', 'domestic', undefined],
])('the market %j is sent, read and listed as %j, %j, %j', (mode, wire, client, history) => {
  expect(wireBusinessMode(mode)).toBe(wire);
  expect(clientBusinessMode(mode)).toBe(client);
  expect(normalizeHistoryBusinessMode(mode)).toBe(history);
});
