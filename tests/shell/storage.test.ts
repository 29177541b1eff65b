import { once } from 'node:events';
import { mkdtempSync, readFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { launchShell, type TestShell } from './launchShell';

/** Each kill takes seconds; `SHELL_KILLS=20` asks for certainty. */
const kills = Number(process.env.SHELL_KILLS ?? 3);

let userData: string;
let shell: TestShell | undefined;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'shell-'));
});
afterEach(() => shell?.close());

const storedAtStart = (shell: TestShell) =>
  shell.page.evaluate(() => (globalThis as unknown as { seenFirst: { stored: unknown } }).seenFirst.stored);

test(`a kill at the moment of a paid call loses nothing that was stored before it, ${kills} times`, async () => {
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
        await desktop.storage.saved();
        await fetch(`http://127.0.0.1:${port}/`, { method: 'POST' });
      });
    }, port);

    const killed = new Promise<void>((resolve) => {
      killNow = () => resolve(current.kill());
    });
    const writes = {
      'kept.request': `第 ${round} 次`,
      [`kept.task ${round}`]: '杯😀x'.repeat(round * 12_000),
    };
    await current.page
      .evaluate(
        ([writes, gone]) => {
          localStorage.setItem('kept.request', 'a draft');
          for (const [key, value] of Object.entries(writes)) localStorage.setItem(key, value);
          localStorage.removeItem(gone);
          (globalThis as unknown as { shell: { group: { size(): void } } }).shell.group.size();
        },
        [writes, `kept.task ${round - 1}`] as const,
      )
      // The browser may be gone before it has answered.
      .catch(() => {});
    await killed;
    delete expected[`kept.task ${round - 1}`];
    Object.assign(expected, writes);
  }
  shell = await launchShell({ userData });
  expect(await storedAtStart(shell)).toEqual(expected);
  service.close();
});

test('after an end in order the browser keeps the storage alone', async () => {
  const first = await launchShell({ userData });
  await first.page.evaluate(() => {
    localStorage.setItem('kept.one', '1');
    localStorage.setItem('other', '2');
  });
  const journal = join(userData, 'page-storage.journal');
  await expect.poll(() => readFileSync(journal, 'utf8')).toBe('\n["kept.one","1"]');
  const ended = once(first.host, 'exit');
  await first.run(({ window }) => void window.close());
  expect(await ended).toEqual([0, null]);
  expect(readFileSync(journal, 'utf8')).toBe('');

  shell = await launchShell({ userData });
  expect(await storedAtStart(shell)).toEqual({ 'kept.one': '1', other: '2' });
});
