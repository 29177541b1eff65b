import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { launchShell, type TestShell } from './launchShell';

let shell: TestShell;
let folder: string;
const local = (name: string) => `local://${encodeURIComponent(join(folder, name))}`;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), '文件 '));
  shell = await launchShell();
});
afterAll(async () => {
  await shell.close();
  rmSync(folder, { recursive: true });
});

/** Silence of the given length, as a player must read it. */
function wave(seconds: number): Buffer {
  const rate = 8000;
  const size = seconds * rate;
  const head = Buffer.alloc(44);
  head.write('RIFF');
  head.writeUInt32LE(36 + size, 4);
  head.write('WAVEfmt ', 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(rate, 24);
  head.writeUInt32LE(rate, 28);
  head.writeUInt16LE(1, 32);
  head.writeUInt16LE(8, 34);
  head.write('data', 36);
  head.writeUInt32LE(size, 40);
  return Buffer.concat([head, Buffer.alloc(size, 128)]);
}

test('a page shows files under a scheme of their own, and winds in long ones', async () => {
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>';
  writeFileSync(join(folder, '图 #1.svg'), drawing);
  writeFileSync(join(folder, 'long.wav'), wave(3600));
  const shown = await shell.page.evaluate(
    async ([picture, sound, missing]) => {
      const image = new Image();
      image.src = picture;
      await image.decode();
      const player = new Audio(sound);
      player.muted = true;
      await new Promise((resolve, reject) => {
        player.onloadedmetadata = resolve;
        player.onerror = reject;
      });
      player.currentTime = 3500;
      await new Promise((resolve) => {
        player.onseeked = resolve;
      });
      const gone = new Image();
      gone.src = missing;
      return [image.width, player.duration, player.currentTime, await gone.decode().catch(() => 'gone')];
    },
    [local('图 #1.svg'), local('long.wav'), local('missing.png')] as const,
  );
  expect(shown).toEqual([30, 3600, 3500, 'gone']);
});

test('pages fetch what the host serves beside them', async () => {
  await shell.run(({ desktop }) => {
    desktop.files.servePath(
      '/road/',
      (request, response) => void response.end(`${request.method} ${request.url}`),
    );
  });
  const answer = await shell.page.evaluate(async () => (await fetch('/road/a?b', { method: 'POST' })).text());
  expect(answer).toBe('POST /road/a?b');
  // An address that nobody can read ends with its own request.
  expect(await shell.page.evaluate(async () => (await fetch('/-/files/%')).ok)).toBe(false);
});

test('another program of this computer gets nothing from the server', async () => {
  const { port, cookie } = await shell.run(async ({ desktop }) => {
    let seen: { port?: number; cookie?: string } = {};
    desktop.files.servePath('/seen/', ({ socket, headers }, response) => {
      seen = { port: socket.localPort, cookie: headers.cookie };
      response.end();
    });
    const page = desktop.windows.all()[0]?.page as unknown as { evaluate(code: string): Promise<unknown> };
    await page.evaluate('fetch("/seen/").then(() => null)');
    return seen;
  });
  const get = (headers: Record<string, string>) =>
    new Promise((resolve, reject) => {
      const asked = request(
        { port, path: `/-/files/${encodeURIComponent(local('long.wav'))}`, headers },
        (answer) => {
          let length = 0;
          answer.on('data', (chunk) => {
            length += chunk.length;
          });
          answer.on('end', () => resolve([answer.statusCode, length]));
        },
      );
      asked.on('error', reject).end();
    });
  expect(await get({})).toEqual([403, 0]);
  expect(await get({ host: 'shell.localhost' })).toEqual([403, 0]);
  expect(await get({ host: 'shell.localhost', cookie: 'shell=guess' })).toEqual([403, 0]);
  expect(await get({ host: `127.0.0.1:${port}`, cookie: cookie ?? '' })).toEqual([403, 0]);
  // The same request of the page itself is answered.
  expect(await get({ host: 'shell.localhost', cookie: cookie ?? '' })).toEqual([200, 28_800_044]);
  expect(await shell.page.evaluate(() => document.cookie)).toBe('');
});
