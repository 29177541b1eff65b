/*
 * Starts a shell before each test and closes it afterwards, then checks how its processes end and
 * how its page recovers from failures. The functions handed to `shell.run` are evaluated in the
 * host process, so they can't use variables of the test; what they need comes as an argument, and
 * what must outlast one call goes into `kept`. Processes are found by a word in their command line
 * under `/proc`, which ties these tests to Linux. The later tests crash the page on purpose and
 * then load it again, because a crash leaves the window usable.
 */
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { hands } from './hands';
import { launchShell, type TestShell } from './launchShell';

let shell: TestShell;
beforeEach(async () => {
  shell = await launchShell();
});
afterEach(() => shell.close());

/** Everything that was started with this word, such as the path of this start's folders. */
const processes = (word = shell.userData) =>
  readdirSync('/proc').filter((pid) => {
    // Entries of `/proc` that are no processes, such as `meminfo`, have no `cmdline` below them
    // and drop out here.
    const commandLine = join('/proc', pid, 'cmdline');
    // A process can end between the listing and the reading, even after `existsSync` has seen it.
    // The read then throws, and the process counts as gone.
    try {
      return existsSync(commandLine) && readFileSync(commandLine, 'utf8').includes(word);
    } catch {
      return false;
    }
  });

test('closing the last window runs the last steps in their order and ends every process', async () => {
  // Without this check, a search word that matches nothing would let the empty list at the end
  // pass.
  expect(processes().length).toBeGreaterThan(3);
  await shell.run(({ desktop, window }) => {
    // Sends over the host's own message channel with id 0, by which the listener below tells these
    // words from the answers to `run`.
    const say = (word: string) => void process.send?.({ id: 0, value: word });
    desktop.process.beforeQuit(async () => {
      // The pause proves that the steps wait for one another: if they ran side by side, 'last'
      // would arrive before 'first'.
      await new Promise((resolve) => setTimeout(resolve, 50));
      say('first');
    });
    // Stands between the two others, so that 'last' is heard only if the failure stops neither the
    // later steps nor the end.
    desktop.process.beforeQuit(() => {
      throw new Error('A step that fails keeps nothing from ending');
    });
    desktop.process.beforeQuit(() => say('last'));
    window.onClosed(() => say('closed'));
  });
  const said: unknown[] = [];
  shell.host.on('message', ({ id, value }: { id: number; value: unknown }) => {
    if (id === 0) said.push(value);
  });
  // Listening starts before the window closes, since `once` would miss an exit that has already
  // happened.
  const ended = once(shell.host, 'exit');
  // `void` drops the promise of `close`, so the answer doesn't wait for a close that ends the host
  // which must send it.
  await shell.run(({ window }) => void window.close());
  // The pair is exit code and signal: the host ended by itself and was not killed.
  expect(await ended).toEqual([0, null]);
  expect(said).toEqual(['closed', 'first', 'last']);
  // Processes of the browser may outlive the host for a moment, so the list is asked for
  // repeatedly.
  await expect.poll(() => processes(), { timeout: 5000 }).toEqual([]);
});

test('the browser ends when its host is killed, and the next start need not wait for that', async () => {
  const browsers = () =>
    processes().filter((pid) => readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('pipe'));
  const [first] = browsers();
  shell.host.kill('SIGKILL');
  // Starts at once on the same folder, without waiting for the old browser to let go of it.
  const next = await launchShell({ userData: shell.userData });
  expect(await next.page.evaluate(() => location.href)).toBe('http://shell.localhost/');
  await next.kill();
  expect(browsers()).not.toContain(first);
});

test('a browser that hangs after its host was killed is ended by the next start', async () => {
  const main = processes().find((pid) => {
    // Chromium gives its child processes a `--type=` argument; the one without it is the main
    // process, which the others depend on.
    const line = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
    return line.includes('pipe') && !line.includes('--type=');
  });
  // A stopped process can't react to the loss of its host. The stop must come before the kill, or
  // the browser could end by itself and the next start would have nothing to do.
  process.kill(Number(main), 'SIGSTOP');
  shell.host.kill('SIGKILL');
  const next = await launchShell({ userData: shell.userData });
  // Asked once, without polling: the hung process must be gone by the time `launchShell` returns.
  expect(processes()).not.toContain(main);
  await next.kill();
});

test('a window that closes takes its dialog and the windows of results with it', async () => {
  const opened = shell.page.context().waitForEvent('page');
  // `void` keeps the new window object out of the answer, as it can't be passed back to the test.
  await shell.page.evaluate(() => void open(URL.createObjectURL(new Blob(['a result']))));
  await opened;
  // The host's process id makes the title unique, because `processes(title)` looks through the
  // whole computer. The title also finds the dialog, which runs as a process of its own.
  const title = `选择 ${shell.host.pid}`;
  // Not awaited, because the dialog has to stay open while its owner closes. The rejection that
  // may follow is swallowed.
  void shell
    .run(({ desktop, window: owner }, title) => desktop.dialogs.open({ title, kind: 'folder', owner }), title)
    .catch(() => {});
  hands.turnTo(title);
  const ended = once(shell.host, 'exit');
  await shell.run(({ window }) => void window.close());
  expect(await ended).toEqual([0, null]);
  await expect.poll(() => processes(title)).toEqual([]);
});

test('a failed load and a crash are told, and the next load works again', async () => {
  await shell.run(({ window, kept }) => {
    const notices: string[] = [];
    kept.notices = notices;
    const { page } = window;
    // Also records that the crashed page has no top frame any more when the event arrives.
    page.on('crashed', () => notices.push(`crashed ${page.topFrame === null}`));
    page.on('load-failed', ({ address }) => notices.push(`failed ${address}`));
    page.on('navigation-started', (frame) => notices.push(`started ${frame === page.topFrame}`));
    page.on('load-finished', () => notices.push('finished'));
  });
  const notices = () => shell.run(({ kept }) => kept.notices);
  // The rejection becomes a plain text inside the host, so that `run` answers with the message
  // instead of failing.
  const failure = await shell.run(({ window }) =>
    window.page.load('http://127.0.0.1:9/').catch((error: Error) => error.message),
  );
  expect(failure).toContain('ERR_');
  await shell.run(({ window }) => window.page.load('http://shell.localhost/'));
  await shell.run(({ window }) => {
    const { session } = window.page as unknown as { session: { tell(command: string): void } };
    session.tell('Page.crash');
  });
  // The crash is reported some time after the command. Loading before that would mix up the order
  // of the notices checked below.
  await expect.poll(notices).toContain('crashed true');
  await shell.run(({ window }) => window.page.load('http://shell.localhost/'));
  expect(await notices()).toEqual([
    ...['started true', 'failed http://127.0.0.1:9/', 'started true', 'finished'],
    ...['crashed true', 'started true', 'finished'],
  ]);
});

test('a page hears no answer that was meant for a crashed one before it', async () => {
  await shell.run(({ desktop, kept }) => {
    const callers: unknown[] = [];
    kept.callers = callers;
    // Leaves each call open and keeps its resolver, so the test decides when to answer. Index 0
    // belongs to the first caller, index 1 to the second.
    desktop.calls.handle('size', () => new Promise((answer) => callers.push(answer)));
  });
  /** Its contexts and calls are numbered like those of every page that comes after a crash. */
  const callFromNewPage = () =>
    shell.run(async ({ window }) => {
      const page = window.page as unknown as {
        session: { tell(command: string): void };
        evaluate(code: string): Promise<unknown>;
      };
      // Listens before the crash is caused, so that the event can't be missed.
      const crashed = new Promise<void>((resolve) => window.page.on('crashed', () => resolve()));
      page.session.tell('Page.crash');
      await crashed;
      await window.page.load('http://shell.localhost/');
      // `answered` becomes a global of the page, which a later `evaluate` can read. `void` keeps
      // this one from waiting for an answer that hasn't been given yet.
      await page.evaluate('answered = []; void shell.group.size().then((answer) => answered.push(answer))');
    });
  const answer = (caller: number, text: string) =>
    shell.run(
      async ({ window, kept }, caller, text) => {
        (kept.callers as ((text: string) => void)[])[caller]?.(text);
        // That nothing arrives can't be awaited, so a misdirected answer gets 100 ms to show
        // itself.
        await new Promise((resolve) => setTimeout(resolve, 100));
        return (window.page as unknown as { evaluate(code: string): unknown }).evaluate('answered');
      },
      caller,
      text,
    );
  // The second round crashes the page that called in the first. Caller 0 is then a page that is
  // gone, and caller 1 the one on screen.
  await callFromNewPage();
  await callFromNewPage();
  expect(await answer(0, 'for the crashed page')).toEqual([]);
  expect(await answer(1, 'for this one')).toEqual(['for this one']);
});

test('what a page logs does not stay in memory', async () => {
  const held = await shell.run(async ({ window }) => {
    const { session, evaluate } = window.page as unknown as {
      session: { send(command: string): Promise<{ usedSize: number }> };
      evaluate(code: string): Promise<unknown>;
    };
    // 200 arrays of 100,000 small numbers at four bytes each make 80 MB if the console holds on to
    // them. `call` gives `evaluate` back the `this` that it lost when it was taken off the page.
    await evaluate.call(window.page, 'for (let i = 0; i < 200; i++) console.log(new Array(1e5).fill(i))');
    // Without a collection first, arrays that are merely waiting to be freed would count as held.
    await session.send('HeapProfiler.collectGarbage');
    return (await session.send('Runtime.getHeapUsage')).usedSize;
  });
  // All together are 80 MB.
  expect(held).toBeLessThan(30_000_000);
});
