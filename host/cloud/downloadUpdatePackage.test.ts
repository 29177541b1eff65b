/*
 * Sends the update download through the host's bridge call to a test service and checks what it
 * returns and what stays on the disk. updateHost supplies a request that would succeed as it
 * stands; each case overrides only the fields it is about. A verified file is kept, a later
 * download clears it, and a refused one leaves nothing behind.
 */
import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { testCloudHost, testService } from './testing/testService';

const installer = 'MZ installer';
const sha256 = createHash('sha256').update(installer).digest('hex');

async function updateHost() {
  const service = await testService((request, response) => {
    // The 404 carries the same bytes, so that case can't fail merely because of a wrong body.
    response.writeHead(request.url === '/gone' ? 404 : 200).end(installer);
  });
  const host = testCloudHost(service);
  const url = `https://${service.name}/v2/setup.exe`;
  return {
    host,
    download: (changes = {}) =>
      host.call(channels.downloadUpdatePackage, { url, sha256, size: installer.length, ...changes }),
    // Requests refused by the first checks never create the folder, so a missing one counts as
    // empty.
    leftFiles: () => readdir(join(host.userData, 'updates')).catch(() => []),
  };
}

test.each([
  ['Orvanta 2.3.EXE', /\/Orvanta 2\.3\.EXE$/],
  ['../../start.exe', /\/\.\._\.\._start\.exe$/],
  ['notes.txt', new RegExp(`/orvx_setup_${sha256.slice(0, 12)}\\.exe$`)],
  [`${'x'.repeat(90)}.exe`, /\/orvx_setup_\w+\.exe$/],
])('a verified installer named %s is kept', async (fileName, path) => {
  const { download } = await updateHost();
  // Blanks and capitals in the digest must not matter, and size 0 means that none was announced:
  // the result still reports the measured 12 bytes.
  const result = await download({ fileName, sha256: ` ${sha256.toUpperCase()} `, size: 0 });
  expect(result).toMatchObject({ ok: true, status: 200, actualSha256: sha256, size: installer.length });
  expect(result.path.replaceAll('\\', '/')).toMatch(path);
  expect(await readFile(result.path, 'utf8')).toBe(installer);
});

test('a download removes the installers before it', async () => {
  const { download, leftFiles } = await updateHost();
  await download();
  const [first] = await leftFiles();
  // This download fails and leaves no folder of its own, so the empty list below proves that the
  // first one was removed.
  await download({ url: 'https://cloud.orvanta.test/gone' });
  expect(first).toBeTruthy();
  expect(await leftFiles()).toEqual([]);
});

// 64 times "a" is a well-formed digest, so it gets past the format check and fails only against
// the file. The size row is wrong in both respects, which fixes the order: size is compared first.
// Status is 200 only where a file was measured; even the 404 is reported as 0.
test.each([
  ['sha256-mismatch', { sha256: 'a'.repeat(64) }, 200],
  ['size-mismatch', { size: 5, sha256: 'a'.repeat(64) }, 200],
  ['invalid-sha256', { sha256: sha256.slice(1) }, 0],
  ['invalid-url', { url: 'http://cloud.orvanta.test/setup.exe' }, 0],
  ['invalid-url', { url: 'setup.exe' }, 0],
  ['download-error', { url: 'https://cloud.orvanta.test/gone' }, 0],
  ['download-error', { url: 'https://127.0.0.1/setup.exe' }, 0],
])('%s leaves no file: %j', async (reason, changes, status) => {
  const { download, leftFiles } = await updateHost();
  const result = await download(changes);
  expect(result).toMatchObject({ ok: false, reason, status, path: '' });
  expect(result.message).toMatch(/[\u4e00-\u9fff]/);
  expect(await leftFiles()).toEqual([]);
});
