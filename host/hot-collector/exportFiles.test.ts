/*
 * Runs both exports through the host's channels against a test cloud and scripted save dialogs.
 * The first test leaves the dialog unanswered, which counts as a cancel, and looks at the
 * suggested name. The second supplies paths and cloud replies and checks which addresses are
 * refused.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { testCollector } from './testing/testCollector';

test.each([
  [{ format: 'xlsx', fileName: 'a/b:c' }, 'a_b_c.csv'],
  [{ format: 'csv', fileName: '爆款.CSV' }, '爆款.CSV'],
  [{ format: 'json' }, 'hot-products.json'],
])('%j is offered as %s', async (request, name) => {
  const { host } = await testCollector();
  expect(await host.call(channels.hotCollectorExportContent, request)).toEqual({
    ok: false,
    canceled: true,
    path: '',
  });
  expect(host.desktop.dialogsShown).toMatchObject([
    { defaultPath: join(host.desktop.folders.path('downloads'), name) },
  ]);
});

test('a download sends the login only to the export routes of the service', async () => {
  const { host, cloud } = await testCollector();
  const download = (url: string) =>
    host.call(channels.hotCollectorExport, { url, headers: { Authorization: 'Bearer x' } });
  const service = host.cloud.cloudApiBaseUrl;
  // The second address starts with an export path, but parsing folds `..` away and leaves
  // `/client/account`.
  for (const url of [
    'https://other.example/client/hot-products/export',
    `${service}/client/hot-products/../account`,
    '',
  ]) {
    await expect(download(url)).rejects.toThrow('invalid hot collector export url');
  }
  const path = join(host.userData, 'export.json');
  // Two answers are needed, because the refused download also asks for its path before the service
  // replies 403. The file then still holds the first reply.
  host.desktop.answers.save.push(path, path);
  cloud.answer = ({ authorization }) => [200, [authorization]];
  await download(`${service}/client/hot-products/export.json`);
  cloud.answer = () => [403, {}];
  await expect(download(`${service}/client/hot-products/export`)).rejects.toThrow('Forbidden');
  expect(await readFile(path, 'utf8')).toBe('["Bearer x"]');
});
