/*
 * Checks that page storage survives kills, damage, loss and a full disk. It is held twice below
 * `userData`: in the browser's own files and in a journal, which contains the keys that start with
 * `kept.`. The tests end or kill a shell, change one of the copies while nothing runs, start again
 * on the same folder, and compare what the page found at its start. `shell` holds the current
 * start for `afterEach`; the folder is new for each test.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { isBrowserUpToDate } from './isBrowserUpToDate';
import { launchShell, type TestShell } from './launchShell';

/** Each kill takes seconds; `SHELL_KILLS=20` asks for certainty. */
const kills = Number(process.env.SHELL_KILLS ?? 3);

let userData: string;
let shell: TestShell | undefined;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'shell-'));
});
afterEach(() => shell?.close());

/**
 * Reads what the page noted at its start, not what `localStorage` holds by now.
 */
const storedAtStart = (shell: TestShell) =>
  shell.page.evaluate(() => (globalThis as unknown as { seenFirst: { stored: unknown } }).seenFirst.stored);

test(`a kill at the moment of a paid call loses nothing that was stored before it, ${kills} times`, async () => {
  // The service is created once, but each round has another shell to kill, so its handler calls
  // whatever function is set here at that moment.
  let killNow = () => {};
  const service: Server = createServer(() => killNow()).listen(0, '127.0.0.1');
  await once(service, 'listening');
  const { port } = service.address() as AddressInfo;
  const expected: Record<string, string> = {};

  for (let round = 1; round <= kills; round++) {
    const current = await launchShell({ userData });
    shell = current;
    expect(await storedAtStart(current)).toEqual(expected);
    await current.run(({ desktop }, port) => {
      desktop.calls.handle('size', async () => {
        // The request may leave only after this. When it reaches the service and triggers the
        // kill, everything the page stored before the call must already be on disk.
        await desktop.storage.saved();
        await fetch(`http://127.0.0.1:${port}/`, { method: 'POST' });
      });
    }, port);

    const killed = new Promise<void>((resolve) => {
      // Resolving with the promise of `kill` makes `killed` wait until the kill is complete.
      killNow = () => resolve(current.kill());
    });
    // One key is overwritten in each round, the other is new and grows. The repeated text mixes
    // characters of three, four and one bytes in UTF-8; it has four UTF-16 units, so round 1
    // stores 48,000 of them.
    const writes = {
      'kept.request': `第 ${round} 次`,
      [`kept.task ${round}`]: '杯😀x'.repeat(round * 12_000),
    };
    await current.page
      .evaluate(
        ([writes, gone]) => {
          // Overwritten right away, so finding it later would mean that the last write was lost.
          localStorage.setItem('kept.request', 'a draft');
          for (const [key, value] of Object.entries(writes)) localStorage.setItem(key, value);
          localStorage.removeItem(gone);
          // Called in the same task as the writes and not awaited: the page does nothing to give
          // the storage more time.
          (globalThis as unknown as { shell: { group: { size(): void } } }).shell.group.size();
        },
        [writes, `kept.task ${round - 1}`] as const,
      )
      // The browser may be gone before it has answered.
      .catch(() => {});
    await killed;
    // Follows the page's removal. In round 1 there is no task 0 and nothing happens; from round 2
    // on, the previous task must not come back.
    delete expected[`kept.task ${round - 1}`];
    Object.assign(expected, writes);
  }
  // One more start, because the rounds above check only what the round before them stored.
  shell = await launchShell({ userData });
  expect(await storedAtStart(shell)).toEqual(expected);
  service.close();
});

const end = async (shell: TestShell) => {
  // Must listen before the close, or a quick exit would be missed.
  const ended = once(shell.host, 'exit');
  await shell.run(({ window }) => void window.close());
  expect(await ended).toEqual([0, null]);
};

const run = async (step: (shell: TestShell) => Promise<unknown>) => {
  // Assigned to the outer variable, so that `afterEach` closes the shell if the step fails.
  shell = await launchShell({ userData });
  await step(shell);
  await end(shell);
};

const journalPath = () => join(userData, 'page-storage.journal');
const browserFolder = () => join(userData, 'browser/Default/Local Storage');

/** Stores the value under one kept key, removes another, and answers when the host has heard of it. */
const write = ({ page }: TestShell, value: string) =>
  page.evaluate((value) => {
    localStorage.setItem('kept.one', value);
    localStorage.setItem(`kept.${value}`, 'x');
    // After 'old' the keys are `kept.one` and `kept.old`. Writing 'new' over them leaves
    // `kept.one` with 'new' and adds `kept.new`, while `kept.old` goes.
    localStorage.removeItem(value === 'new' ? 'kept.old' : '');
    return (globalThis as unknown as { shell: { echo(): Promise<void> } }).shell.echo();
  }, value);

/**
 * The page's list of requests shows whether it asked the host for the journal's content at this
 * start.
 */
const wasCompared = ({ page }: TestShell) =>
  page.evaluate(() =>
    performance.getEntriesByType('resource').some(({ name }) => name.includes('/-/restore/')),
  );

test('after an end in order the browser is asked for the storage alone', async () => {
  const first = await launchShell({ userData });
  expect(await wasCompared(first)).toBe(true);
  await first.page.evaluate(() => localStorage.setItem('other', '2'));
  await write(first, 'old');
  await end(first);
  // One end in order need not leave the browser's copy up to date, so the same values are written
  // again until it is.
  while (!isBrowserUpToDate(userData)) await run((shell) => write(shell, 'old'));
  expect(readFileSync(journalPath(), 'utf8')).not.toContain('other');

  shell = await launchShell({ userData });
  expect(await storedAtStart(shell)).toEqual({ 'kept.one': 'old', 'kept.old': 'x', other: '2' });
  expect(await wasCompared(shell)).toBe(false);
});

test('whichever copy is damaged or older, the other wins and repairs it', async () => {
  const expected = { 'kept.one': 'new', 'kept.new': 'x' };
  await run((shell) => write(shell, 'old'));
  // Both copies of the older state are set aside here, to be put back later as the outdated one.
  const oldJournal = readFileSync(journalPath());
  cpSync(browserFolder(), join(userData, 'old'), { recursive: true });
  do await run((shell) => write(shell, 'new'));
  while (!isBrowserUpToDate(userData));

  const garbleBrowser = () => {
    const folder = join(browserFolder(), 'leveldb');
    for (const name of readdirSync(folder)) writeFileSync(join(folder, name), 'garbled');
  };
  const deleteBrowser = () => rmSync(browserFolder(), { recursive: true });
  // The damages are applied in this order to one folder. Each run must repair the damaged copy,
  // because the next damage may hit the one that was intact. The first puts back the older journal
  // without its last three bytes, so it is both outdated and torn.
  const damages = {
    'the journal has lost its end': () => writeFileSync(journalPath(), oldJournal.subarray(0, -3)),
    'the browser has lost everything': deleteBrowser,
    'the journal is gone': () => rmSync(journalPath()),
    "the browser's files are garbled": garbleBrowser,
  };
  for (const [name, damage] of Object.entries(damages)) {
    damage();
    await run(async (shell) => expect(await storedAtStart(shell), name).toEqual(expected));
  }
  deleteBrowser();
  cpSync(join(userData, 'old'), browserFolder(), { recursive: true });
  // `toMatchObject` allows further keys, such as a `kept.old` that is still in the older copy.
  await run(async (shell) =>
    expect(await storedAtStart(shell), 'the browser is older').toMatchObject(expected),
  );
});

test('a browser that has thrown its storage away is given all of it again, however large', async () => {
  const size = 4_500_000;
  /** Answers when the host has heard of it. */
  const store = ({ page }: TestShell, value: string, key: string, gone = '') =>
    page.evaluate(
      ([value, key, gone, size]) => {
        // The old value must go first: with both in place, `setItem` would exceed the browser's
        // limit and throw.
        localStorage.removeItem(gone);
        localStorage.setItem(key, value.repeat(size));
        localStorage.setItem('kept.last', key);
        return (globalThis as unknown as { shell: { echo(): Promise<void> } }).shell.echo();
      },
      [value, key, gone, size] as const,
    );
  const found = (shell: TestShell) =>
    shell.page.evaluate(() => {
      const { stored } = (globalThis as unknown as { seenFirst: { stored: Record<string, string> } })
        .seenFirst;
      // Shortens each value to its beginning and length. `kept.last` holds 'kept.one', which gives
      // 'kept.last kept.one 8'.
      return Object.entries(stored).map(([key, value]) => `${key} ${value.slice(0, 8)} ${value.length}`);
    });

  const first = await launchShell({ userData });
  await store(first, 'x', 'kept.one');
  await end(first);
  // From here the journal is the one source of the large value.
  rmSync(browserFolder(), { recursive: true });
  const second = await launchShell({ userData });
  expect(await found(second)).toEqual(['kept.last kept.one 8', `kept.one xxxxxxxx ${size}`]);

  // The two large values have no room beside each other.
  await store(second, 'y', 'kept.two', 'kept.one');
  // A kill instead of an end, so the exchange of the two values has to be recovered. The next
  // start must not bring back `kept.one`, which would leave no room for `kept.two`.
  await second.kill();
  shell = await launchShell({ userData });
  expect(await found(shell)).toEqual(['kept.last kept.two 8', `kept.two yyyyyyyy ${size}`]);
});

test('storage that is emptied while the page runs comes back at once, and with it the way to the host', async () => {
  shell = await launchShell({ userData });
  await write(shell, 'old');
  const protocol = await shell.page.context().newCDPSession(shell.page);
  await protocol.send('Network.clearBrowserCookies');
  await protocol.send('Storage.clearDataForOrigin', {
    origin: 'http://shell.localhost',
    storageTypes: 'all',
  });
  // Shows that the emptying has reached the page, so the reads below can't succeed merely by
  // coming too early.
  await expect.poll(() => shell?.page.evaluate(() => localStorage.length)).toBe(0);
  // The way to a list that is read before it is written.
  const kept = await shell.page.evaluate(() => {
    // If the read gave null, 'null and more' would be stored over the list that was kept.
    const list = `${localStorage.getItem('kept.one')} and more`;
    localStorage.setItem('kept.one', list);
    return { ...localStorage };
  });
  const expected = { 'kept.one': 'old and more', 'kept.old': 'x' };
  expect(kept).toMatchObject(expected);
  // The cookies were cleared as well, and requests to the host have to work again without a new
  // load.
  await expect.poll(() => shell?.page.evaluate(async () => (await fetch('/')).status)).toBe(200);
  await end(shell);
  shell = await launchShell({ userData });
  expect(await storedAtStart(shell)).toEqual(expected);
});

test('a full disk takes nothing that was stored, and lets nothing paid leave', async ({ skip }) => {
  const options = ['-t', 'tmpfs', '-o', 'size=200m', 'small', userData];
  // Mounting needs rights that not every computer grants. `skip` leaves the test here, before
  // there is anything to unmount.
  if (spawnSync('mount', options).status !== 0) skip('This test may not mount a small file system here.');
  /** Writes as many megabytes, or as many as there is room for. */
  const fill = (name: string, megabytes: number) =>
    spawnSync('dd', ['if=/dev/zero', 'bs=1M', `count=${megabytes}`, `of=${join(userData, name)}`]);
  try {
    shell = await launchShell({ userData });
    await shell.page.evaluate(() => localStorage.setItem('kept.one', '1'));
    await end(shell);
    // Free blocks times their size, in units of 2^20 bytes, less ten: with 150 free, 140 are
    // filled and about ten remain for the next start.
    const { bavail, bsize } = statfsSync(userData);
    fill('much', Math.floor((bavail * bsize) / 2 ** 20) - 10);
    // What the browser does when it can't open its storage for want of room.
    rmSync(browserFolder(), { recursive: true });
    shell = await launchShell({ userData });
    expect(await storedAtStart(shell)).toEqual({ 'kept.one': '1' });

    // Asks for more than the file system holds, so `dd` writes until no room is left.
    fill('rest', 200);
    await shell.page.evaluate(() => {
      localStorage.setItem('kept.two', '2'.repeat(2_000_000));
      // Answered when the host has heard of all that was stored before.
      return (globalThis as unknown as { shell: { echo(): Promise<void> } }).shell.echo();
    });
    // The rejection is turned into its code inside the host, which can be sent back as a plain
    // value.
    const saved = await shell.run(({ desktop }) => desktop.storage.saved().catch(({ code }) => code));
    expect(saved).toBe('ENOSPC');
    await end(shell);
    // Gives the next start room to work again.
    rmSync(join(userData, 'much'));
    shell = await launchShell({ userData });
    // Leaves open whether `kept.two` survived, as its saving was reported as failed.
    expect(await storedAtStart(shell)).toMatchObject({ 'kept.one': '1' });
  } finally {
    // The shell must let go of its files before the unmount. `--lazy` detaches the folder even if
    // something still uses it.
    await shell?.kill();
    spawnSync('umount', ['--lazy', userData]);
  }
});
