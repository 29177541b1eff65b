/*
 * Checks on real files that `replaceFile` swaps content whole or not at all, and with timed steps
 * that `queuePerKey` keeps the operations of one key in order. The tests share one temporary
 * folder, removed at the end.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { queuePerKey, replaceFile } from './replaceFile';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-files-'));
});
afterAll(() => rm(folder, { recursive: true }));

test('a refused or failed replacement keeps the old file and leaves nothing beside it', async () => {
  const path = join(folder, 'deep', 'list.json');
  await replaceFile(path, '旧');
  const refuse = () => {
    throw new Error('login changed');
  };
  await expect(replaceFile(path, '新', { check: refuse })).rejects.toThrow('login changed');
  // The target is a folder that isn't empty, so the rename itself fails, after the temporary file
  // was written to `folder`. The listing of `folder` below shows that it was removed.
  await expect(replaceFile(join(folder, 'deep'), '新')).rejects.toThrow();
  expect(await readFile(path, 'utf8')).toBe('旧');
  expect(await readdir(join(folder, 'deep'))).toEqual(['list.json']);
  expect(await readdir(folder)).toEqual(['deep']);

  await replaceFile(path, '新');
  expect(await readFile(path, 'utf8')).toBe('新');
});

test('changes of one file wait for each other, also after a failure; other files do not wait', async () => {
  const steps: string[] = [];
  const step =
    (name: string, fails = false) =>
    async () => {
      steps.push(`${name} starts`);
      await new Promise((resolve) => setTimeout(resolve, 5));
      steps.push(`${name} ends`);
      if (fails) throw new Error(name);
    };
  const first = queuePerKey('a', step('first', true));
  // `first` is meant to reject, so all three are awaited as settled, and its error is checked
  // afterwards.
  await Promise.allSettled([first, queuePerKey('a', step('second')), queuePerKey('b', step('other'))]);
  await expect(first).rejects.toThrow('first');
  expect(steps.filter((text) => !text.startsWith('other'))).toEqual([
    'first starts',
    'first ends',
    'second starts',
    'second ends',
  ]);
  // `second` can't start before the 5 ms of `first` are over, while `other` has its own key and
  // starts at once.
  expect(steps.indexOf('other starts')).toBeLessThan(steps.indexOf('second starts'));
});
