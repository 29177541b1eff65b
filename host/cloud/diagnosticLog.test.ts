/*
 * Tests what the diagnostic log takes in, what it leaves out and what is read back from it. Most
 * tests write to the log file of a fresh test host and then read it through a channel or directly
 * from disk. Two of them first fill the file with lines of about a megabyte, to reach the sizes at
 * which it is read in part or shortened. The others check the choice of calls and the summary of
 * request bodies.
 */
import { appendFile, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import type { OutfitDiagnosticEvent } from '../../contracts/bridge/cloudChannels';
import { appendApiDebug, shouldDebugApi } from './diagnosticLog';
import { summarizeRequestBody } from './summarizeRequestBody';
import { testCloudHost } from './testing/testService';

// `/client/generation-v2/` does not contain the watched `/client/generation/`, so a quote is
// logged only when it fails.
test.each([
  ['/client/generation-v2/quote', 200, false],
  ['/client/generation-v2/quote', 500, true],
  ['/client/generation/tasks/1', 200, true],
  ['/client/feature-permissions', 200, false],
  ['/account/login', 200, true],
])('%s answered %i is logged: %s', (path, status, isLogged) => {
  expect(shouldDebugApi(new URL(`https://a.example${path}?x=1`), status)).toBe(isLogged);
});

test('a request summary omits prompts, files and secrets', () => {
  const body = {
    password: 'p',
    prompt: '三个字',
    image_urls: ['a', 'b'],
    params: { ratio: '1:1' },
    model: 'image_gpt',
    device: { auth: [{ access_token: 't' }] },
  };
  // Comparing the entries also fixes their order. The token is found inside an object within an
  // array.
  expect(Object.entries(summarizeRequestBody(JSON.stringify(body)) as object)).toEqual([
    ['password', '<redacted>'],
    ['prompt_len', 3],
    ['image_urls_count', 2],
    ['params_keys', ['ratio']],
    ['model', 'image_gpt'],
    ['device', { auth: [{ access_token: '<redacted>' }] }],
  ]);
  expect(summarizeRequestBody('')).toBeNull();
  // One character, but three bytes in UTF-8: binary sizes count bytes, whereas `prompt_len` above
  // counts characters.
  expect(summarizeRequestBody('中', true)).toEqual({ binary: true, size: 3 });
  expect(summarizeRequestBody('see http://a.example/x')).toBe('see <url>');
});

test('a ticket gets the end of the log, however long that is', async () => {
  const host = testCloudHost();
  expect(await host.call(channels.diagnosticLog)).toBe('');
  const old = JSON.stringify({ n: 'old', filler: 'x'.repeat(1_000_000) });
  // Nine lines make about 9 MB: more than the 8 MiB that are read, so the first is cut, but less
  // than the 16 MiB at which the file is shortened.
  await appendFile(join(host.userData, 'api_debug_2_0_1.log'), `${old}\n`.repeat(9));
  for (let n = 0; n < 130; n++) await appendApiDebug(host, { n, address: 'https://a.example/signed' });
  const lines = (await host.call(channels.diagnosticLog)).split('\n');
  expect(lines).toHaveLength(120);
  // Of the entries 0 to 129 the last 120 remain, so the first is 10.
  expect([lines[0], lines.at(-1)]).toEqual(['{"n":10,"address":"<url>"}', '{"n":129,"address":"<url>"}']);
});

test('a log that has grown too long keeps its end, in whole lines', async () => {
  const host = testCloudHost();
  const path = join(host.userData, 'api_debug_2_0_1.log');
  const old = JSON.stringify({ n: 'old', filler: 'x'.repeat(1_000_000) });
  // Seventeen lines are just over 16 MiB, so the first append shortens the file. The last 8 MiB
  // hold eight whole lines and a piece of a ninth, which is dropped.
  await appendFile(path, `${old}\n`.repeat(17));
  // Started together, yet written in the order of the calls. The second line must not be lost
  // while the first one's append replaces the file.
  await Promise.all(['first', 'second'].map((n) => appendApiDebug(host, { n })));
  const lines = (await readFile(path, 'utf8')).split('\n');
  expect(lines).toEqual([...Array(8).fill(old), '{"n":"first"}', '{"n":"second"}', '']);
});

test('the newest finished task is found', async () => {
  const host = testCloudHost();
  const log = (id: string, data: object) =>
    appendApiDebug(host, { path: `/client/generation/tasks/${id}`, response: JSON.stringify({ data }) });
  expect(await host.call(channels.latestCompletedTask)).toBe('');
  await log('old', { status: 2, task_id: 'old' });
  await log('a%20b', { image_urls: ['<url>'] });
  await log('%', { status: 2 });
  await log('running', { status: 1, result_urls: [] });
  // Read from the newest back: `running` is unfinished, `%` cannot be decoded and is skipped, and
  // `a%20b` counts as finished through its picture. It has no `task_id`, so the id comes from the
  // path.
  expect(await host.call(channels.latestCompletedTask)).toBe('a b');
});

test.each<[OutfitDiagnosticEvent, boolean]>([
  [{}, true],
  [{ phase: 'poll' }, false],
  [{ status: 600 }, false],
  [{ status: 1.5 }, false],
  [{ code: 'two words' }, false],
  [{ requestId: '' }, false],
  [{ model: 'video_x' }, false],
])('an outfit event with %j is logged: %s', async (change, isLogged) => {
  const host = testCloudHost();
  // Each change replaces one field of a valid event, so a refusal is due to that field alone.
  const event = { requestId: 'r-1', model: 'image_gpt', phase: 'submit', status: 200, code: 'ok', ...change };
  await host.call(channels.outfitDiagnosticEvent, event);
  // A refused event leaves no file at all, which is read as null here.
  const log = await readFile(join(host.userData, 'api_debug_2_0_1.log'), 'utf8').catch(() => null);
  expect(log && JSON.parse(log)).toEqual(
    isLogged ? { time: expect.any(String), event: 'outfit', ...event } : null,
  );
});
