import { appendFileSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { StorageJournal } from './StorageJournal';

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'journal-'));
  path = join(folder, 'journal');
});
afterEach(() => rmSync(folder, { recursive: true }));

test('the last value of each key is found again, also behind a line that was cut off', () => {
  const first = new StorageJournal(path);
  first.record('a', '1');
  first.record('b', '中\n文');
  first.record('a', null);
  appendFileSync(path, '\n["c","torn');
  const second = new StorageJournal(path);
  expect(second.entries()).toEqual([
    ['a', null],
    ['b', '中\n文'],
  ]);
  second.record('c', '3');
  expect(new StorageJournal(path).entries()).toEqual([
    ['a', null],
    ['b', '中\n文'],
    ['c', '3'],
  ]);
});

test('a long journal is written anew with the last values alone, and goes on', async () => {
  const journal = new StorageJournal(path);
  const large = 'x'.repeat(1 << 20);
  for (let count = 0; count <= 33; count++) journal.record('large', large + count);
  await journal.saved();
  expect(statSync(path).size).toBeLessThan(2 << 20);
  journal.record('small', '1');
  await journal.saved();
  expect(new StorageJournal(path).entries()).toEqual([
    ['large', `${large}33`],
    ['small', '1'],
  ]);
});

test('only an end in order leaves nothing to put back, and only for one start', () => {
  const storage = join(folder, 'storage');
  mkdirSync(storage);
  writeFileSync(join(storage, 'log'), 'x');
  const first = new StorageJournal(path);
  first.record('a', '1');
  first.record('b', '2');
  first.record('b', null);
  first.browserEnded(storage);
  expect(new StorageJournal(path).lost()).toEqual([]);
  // That start was cut off, and so was this one.
  new StorageJournal(path).record('c', '3');
  expect(new StorageJournal(path).lost()).toEqual([
    ['a', '1'],
    ['c', '3'],
  ]);
});
