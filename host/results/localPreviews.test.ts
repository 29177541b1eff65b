import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, it } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { testHost } from '../bridge/testHost';
import { localPreviewUrl } from './assetSource';
import { registerResultChannels } from './registerResultChannels';

const host = testHost();
registerResultChannels(host);
const folder = join(host.userData, '图 片');
const picture = join(folder, '一 #1%.png');
mkdirSync(folder);
writeFileSync(picture, 'x');
writeFileSync(join(folder, 'empty.png'), '');

it('pages see a file under an address that leads back to its path', async () => {
  const [address = ''] = await host.call(channels.fileUrls, [picture, '', ' ', 7 as never]);
  const resolve = host.desktop.schemes.get('orvx-local');
  expect(resolve?.(address)).toBe(picture);
  expect(localPreviewUrl('/a/b.png')).toBe('orvx-local://preview/L2EvYi5wbmc');
  for (const other of ['orvx-local://preview/', 'orvx-local://preview/YQ', 'x'])
    expect(resolve?.(other)).toBeNull();
});

it.each([
  [localPreviewUrl(picture), true, true],
  [pathToFileURL(picture).href, true, true],
  [picture, true, true],
  [join(folder, 'gone.png'), false, false],
  [join(picture, 'below'), false, false],
  [join(folder, 'empty.png'), false, '文件无法预览'],
  [folder, false, '文件无法预览'],
  ['图片.png', false, '文件路径无效'],
  ['', false, '文件路径无效'],
  [`/${'x'.repeat(8_192)}`, false, '文件路径无效'],
  ['orvx-local://preview/', false, 'invalid local preview path'],
])('%.60s can be shown: %s; for certain: %s', async (asset, plain, confirmed) => {
  expect(await host.call(channels.localPreviewExists, asset)).toBe(plain);
  const answer = host.call(channels.localPreviewExists, asset, true);
  expect(await answer.catch((error) => error.message)).toBe(confirmed);
});
