/*
 * Runs `askedRatio` on a chosen ratio, on a pixel size (1440 / 1920 = 0.75) and on records that
 * name neither, which must give undefined.
 */
import { expect, test } from 'vitest';
import { aTask } from '../testing/aTask';
import { askedRatio } from './askedRatio';

test.each([
  ['the ratio that was chosen', { details: { 比例: '3:4' }, targetOutputSize: '2K' }, 3 / 4],
  ['the size of one picture of a collage', { targetOutputSize: '1440*1920' }, 3 / 4],
  ['the service chooses', { details: { 比例: 'auto' }, targetOutputSize: '自动' }, undefined],
  ['an old record', {}, undefined],
])('%s', (_, task, ratio) => {
  expect(askedRatio(aTask(task))).toBe(ratio);
});
