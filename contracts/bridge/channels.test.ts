/*
 * Fails when calls and events share a wire name, nested tables included.
 */
import { expect, test } from 'vitest';
import { channelNames } from './channel';
import { bridgeEvents, channels } from './channels';

test('no two channels or events share a wire name', () => {
  const names = [...channelNames(channels), ...channelNames(bridgeEvents)];
  // Keeps every repeat after the first, so a failure prints the clashing names: a, b, a gives a.
  expect(names.filter((name, index) => names.indexOf(name) !== index)).toEqual([]);
});
