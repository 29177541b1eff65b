/*
 * Runs the journal against real files in a fresh temporary folder, while the mocks consult one
 * shared `disk` object at each call, so a test can make the disk fail and recover midway. A second
 * journal built on the same path stands for the next start. Building one changes the file, as it
 * removes the mark of a clean end. Free space is the real one: below 50 MiB the clean-shutdown
 * test fails.
 */
import type * as files from 'node:fs';
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type * as held from '../system/retryWhileHeld';
import { StorageJournal } from './StorageJournal';

const disk = vi.hoisted(() => ({
  heldSyncs: null as (() => void)[] | null,
  /** Characters that still fit. */
  room: Infinity,
  isBusy: false,
  /** Another program has the draft of a compact journal open. */
  isDraftHeld: false,
  /** Another program has locked the journal itself. */
  isLocked: false,
  /** How often it keeps the journal from being written and from being opened. */
  refusals: { write: 0, open: 0 },
  delays: undefined as number[] | undefined,
}));
// Only Windows waits for other programs.
vi.mock('../system/retryWhileHeld', async (original) => {
  const { retryWhileHeld } = await original<typeof held>();
  return { retryWhileHeld: (step: () => unknown) => retryWhileHeld(step, disk.delays) };
});
vi.mock('node:fs', async (original) => {
  const real = await original<typeof files>();
  const fdatasync = (file: number, done: files.NoParamCallback) =>
    disk.heldSyncs ? disk.heldSyncs.push(() => done(null)) : real.fdatasync(file, done);
  const refuse = (what: 'write' | 'open') => {
    if (disk.refusals[what]-- > 0) throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' });
  };
  const appendFileSync = (file: string, text: string) => {
    refuse('write');
    // Leaves the part that fits in the file before failing. The room holds for each call and isn't
    // used up.
    real.appendFileSync(file, text.slice(0, disk.room));
    if (text.length > disk.room) throw new Error('ENOSPC');
  };
  const openSync = (file: string, flags: string, mode?: number) => {
    if (disk.isBusy && flags === 'r+') throw new Error('EBUSY');
    if (flags === 'r+') refuse('open');
    return real.openSync(file, flags, mode);
  };
  const unlessHeld =
    <Arguments extends unknown[]>(change: (...given: Arguments) => void) =>
    (...given: Arguments) => {
      if (disk.isDraftHeld) throw new Error('EBUSY');
      change(...given);
    };
  // This module's own imports are mocked too, so a test that leaves `isDraftHeld` set makes the
  // cleanup in `afterEach` throw.
  const [renameSync, rmSync] = [unlessHeld(real.renameSync), unlessHeld(real.rmSync)];
  const readFileSync = (file: string, encoding: 'utf8') => {
    if (disk.isLocked) throw new Error('EBUSY');
    return real.readFileSync(file, encoding);
  };
  return { ...real, fdatasync, appendFileSync, openSync, readFileSync, renameSync, rmSync };
});

let folder: string;
let path: string;
beforeEach(() => {
  Object.assign(disk, {
    heldSyncs: null,
    room: Infinity,
    isBusy: false,
    isDraftHeld: false,
    isLocked: false,
    refusals: { write: 0, open: 0 },
    delays: undefined,
  });
  folder = mkdtempSync(join(tmpdir(), 'journal-'));
  path = join(folder, 'journal');
});
afterEach(() => rmSync(folder, { recursive: true }));

/** What a start restores into a browser with this write counter. */
const restored = (browserWrites = 0) =>
  Object.fromEntries(new StorageJournal(path).takeRestore(browserWrites)?.entries ?? []);

test('restores the last value of each key, also after a truncated line', () => {
  const first = new StorageJournal(path);
  first.record('a', '1', 1);
  first.record('b', '中\n文', 2);
  first.record('a', null, 3);
  appendFileSync(path, '\n["c","torn');
  expect(restored()).toEqual({ a: null, b: '中\n文' });
  new StorageJournal(path).record('c', '3', 4);
  expect(restored()).toEqual({ a: null, b: '中\n文', c: '3' });
});

test('a file that is locked when the page asks for its records still gives them', () => {
  new StorageJournal(path).record('paid', '1', 1);
  const journal = new StorageJournal(path);
  disk.isLocked = true;
  expect(journal.trustedWrites()).toBeNull();
  const restore = journal.takeRestore(0);
  expect(restore?.entries).toEqual([['paid', '1']]);
  journal.adopt({ entries: [['paid', '1']], writes: 2 });
  disk.isLocked = false;
  expect(restored(2)).toEqual({ paid: '1' });
});

test.skipIf(process.platform === 'win32')("other users of the computer can't read the journal", () => {
  const storage = join(folder, 'storage');
  mkdirSync(storage);
  const journal = new StorageJournal(path);
  const readers = () => statSync(path).mode & 0o077;
  expect(readers()).toBe(0);
  journal.record('a', '1', 1);
  // The empty folder lacks the journal's counter, so the journal is compacted, and the draft that
  // replaces it needs the narrow mode as well.
  journal.browserEnded(storage);
  expect(readers()).toBe(0);
});

test('a long journal is compacted and stays writable', async () => {
  const journal = new StorageJournal(path);
  const large = 'x'.repeat(1 << 20);
  // 34 values of just over 1 MiB exceed the limit, 8 MiB plus twice a compact size that is still
  // 0. Only the last value survives.
  for (let count = 0; count <= 33; count++) journal.record('large', large + count, count + 1);
  await journal.saved();
  expect(statSync(path).size).toBeLessThan(2 << 20);
  journal.record('small', '1', 35);
  await journal.saved();
  expect(restored()).toEqual({ large: `${large}33`, small: '1' });
});

test.each(['isDraftHeld', 'isLocked'] as const)(
  'a journal that another program keeps from being compacted goes on as it is (%s)',
  async (hindrance) => {
    const journal = new StorageJournal(path);
    journal.record('large', 'x'.repeat(9 << 20), 1);
    // A held draft can't be renamed, and a locked journal can't be read for compacting. Both
    // failures are swallowed, so `saved` must still resolve.
    disk[hindrance] = true;
    await journal.saved();
    journal.record('small', '1', 2);
    await journal.saved();
    disk[hindrance] = false;
    expect(restored()).toMatchObject({ small: '1' });
  },
);

test('a compact journal names the last removals only', async () => {
  const removed = Array.from({ length: 60_000 }, (_, slot) => `\n["slot ${slot}",null]`);
  const filler = `\n["large","${'x'.repeat(8 << 20)}"]`;
  // `first` has the oldest line but is removed after all slots, so its removal must count as
  // recent.
  writeFileSync(path, `\n["first","1"]${removed.join('')}${filler}\n["first",null]\n["large","y"]`);
  const journal = new StorageJournal(path);
  journal.record('paid', '1', 1);
  await journal.saved();
  const left = restored();
  // Of 60,001 removals the oldest 10,001 are dropped, `slot 0` to `slot 10000`. The 50,000 left,
  // with `large` and `paid`, make 50,002.
  expect(Object.keys(left)).toHaveLength(50_002);
  expect(left).toMatchObject({ 'slot 59999': null, first: null, large: 'y', paid: '1' });
});

test('writes count as saved only when the disk has confirmed them', async () => {
  disk.heldSyncs = [];
  const journal = new StorageJournal(path);
  journal.record('a', '1', 1);
  const onSaved = vi.fn();
  const saved = journal.saved().then(onSaved);
  // Lets the pending promise steps reach the held sync. Without this, `heldSyncs` would still be
  // empty below and the test would hang.
  await new Promise(setImmediate);
  expect(onSaved).not.toHaveBeenCalled();
  disk.heldSyncs[0]?.();
  await saved;
});

test('a full disk keeps no part of a write, and gets the last values once it has room', async () => {
  const journal = new StorageJournal(path);
  journal.record('a', '1', 1);
  const { size } = statSync(path);
  disk.room = 10;
  // Each record fails quietly and replaces the refused value of `b`, so just `8` and its counter
  // are left to write. The ten characters that fit are exactly one entry line, which must be cut
  // off again.
  for (let writes = 2; writes < 9; writes++) journal.record('b', String(writes), writes);
  await expect(journal.saved()).rejects.toThrow('ENOSPC');
  expect(statSync(path).size).toBe(size);
  disk.room = 30;
  await journal.saved();
  expect(restored()).toEqual({ a: '1', b: '8' });
});

test('a file that was busy for a moment can be saved afterwards', async () => {
  const journal = new StorageJournal(path);
  journal.record('a', '1', 1);
  disk.isBusy = true;
  // Opening fails before `unsaved` is cleared and outside the `saving` chain, so a later call can
  // still succeed. A failed sync would keep every later call rejecting.
  await expect(journal.saved()).rejects.toThrow('EBUSY');
  disk.isBusy = false;
  await journal.saved();
});

test('a paid request waits for the journal while another program holds it', async () => {
  const journal = new StorageJournal(path);
  disk.delays = [1, 1];
  // `record` tries once without waiting and uses up the first refusal. `saved` meets the second,
  // waits and writes, then meets the one refusal to open.
  disk.refusals = { write: 2, open: 1 };
  journal.record('a', '1', 1);
  await journal.saved();
  expect(restored()).toEqual({ a: '1' });
});

test('only a clean shutdown allows the fast start, and only once', () => {
  const storage = join(folder, 'storage');
  mkdirSync(storage);
  writeFileSync(join(storage, 'log'), 'x000000000000003');
  const first = new StorageJournal(path);
  first.record('a', '1', 1);
  first.record('b', '2', 2);
  first.record('b', null, 3);
  // The folder holds the counter 3 that the journal ended with, so the file is rewritten without
  // the removal of `b` and gets the mark of a clean end.
  first.browserEnded(storage);
  // This constructor already cuts the mark off, so a crash before the next clean end can't leave
  // it standing.
  expect(new StorageJournal(path).trustedWrites()).toBe(3);
  // That start was cut off.
  expect(new StorageJournal(path).trustedWrites()).toBeNull();
  expect(restored(3)).toEqual({ a: '1' });
});

test('after an end without the last writes of the browser, its old records are still removed', () => {
  const storage = join(folder, 'storage');
  mkdirSync(storage);
  writeFileSync(join(storage, 'log'), 'x000000000000002');
  const journal = new StorageJournal(path);
  journal.record('a', '1', 1);
  journal.record('b', '2', 2);
  journal.record('b', null, 3);
  // The storage stops at 2 while the journal is at 3, so the removal of `b` is kept and no mark is
  // written.
  journal.browserEnded(storage);
  expect(new StorageJournal(path).trustedWrites()).toBeNull();
  expect(restored(2)).toEqual({ a: '1', b: null });
});

test.each<[string, (text: string) => string, number, object]>([
  ['the browser has no counter', (text) => text, 0, { a: '2', b: '3' }],
  ['the browser is older', (text) => text, 2, { a: '2', b: '3' }],
  ['the journal has lost its end', (text) => text.slice(0, text.indexOf('"2"')), 3, {}],
  ['a line is garbled that the browser has', (text) => text.replace('"2"', '"2'), 2, { b: '3' }],
  ['there are no counters yet', () => '\n["a","1"]\n"whole"', 0, { a: '1' }],
])('what is restored when %s', (_, change, browserWrites, expected) => {
  // The records end at counter 3. Cut before the second value, the file ends at 1, so a browser at
  // 3 takes nothing. With the garbled line, `a` must not fall back to `1`, as a browser at 2
  // already has `2`.
  const journal = new StorageJournal(path);
  journal.record('a', '1', 1);
  journal.record('a', '2', 2);
  journal.record('b', '3', 3);
  writeFileSync(path, change(readFileSync(path, 'utf8')));
  expect(restored(browserWrites)).toEqual(expected);
});

test('a browser that was emptied, and counts anew, is given everything at the next start', () => {
  const journal = new StorageJournal(path);
  journal.record('a', '1', 1);
  journal.record('paid', '1', 2);
  // The restarted numbers 1, 2 and 3 are stored as 3, 4 and 5, one above the last each time, so
  // the journal stays ahead of the browser's 3.
  for (let writes = 1; writes < 4; writes++) journal.record('a', `new ${writes}`, writes);
  const storage = join(folder, 'storage');
  mkdirSync(storage);
  writeFileSync(join(storage, 'log'), 'x000000000000003');
  journal.browserEnded(storage);
  // With the browser's own number, both copies would count as equal.
  expect(new StorageJournal(path).trustedWrites()).toBeNull();
  expect(restored(3)).toEqual({ a: 'new 3', paid: '1' });
});

test('a newer browser repairs the journal, and a later document of the same run is left alone', () => {
  const first = new StorageJournal(path);
  first.record('a', '1', 1);
  first.record('gone', '1', 2);
  const second = new StorageJournal(path);
  second.takeRestore(7);
  // `gone` is missing from the browser's entries, so the repair records it as removed instead of
  // leaving its old value.
  second.adopt({ entries: [['a', '2']], writes: 8 });
  expect(second.takeRestore(8)).toBeNull();
  expect(restored(7)).toEqual({ a: '2', gone: null });
});
