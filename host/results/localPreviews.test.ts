/*
 * Checks how preview addresses lead to files: the way there and back, scaled copies, and whether a
 * saved file can still be shown. The tests share one host and one folder, and address the shell
 * through its registered scheme handler.
 */
import { mkdirSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { crc32 } from 'node:zlib';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { scaledPreviewUrl } from '../../contracts/values/scaledPreviews';
import { testHost } from '../bridge/testing/testHost';
import { localPreviewPath, localPreviewUrl } from './assetSource';
import { registerResultChannels } from './registerResultChannels';

const host = testHost();
vi.spyOn(process, 'cwd').mockReturnValue(host.userData);
registerResultChannels(host);
/**
 * The space, # and % in these names would break an address that carried them unencoded.
 */
const folder = join(host.userData, '图 片');
const picture = join(folder, '一 #1%.png');
mkdirSync(folder);
// Not a picture, but not empty either: enough to count as showable, and useless for scaling.
writeFileSync(picture, 'x');
writeFileSync(join(folder, 'empty.png'), '');

/** The file that the shell shows under an address. */
const shown = async (address: string) => (await host.desktop.schemes.get('orvx-local')?.(address)) ?? '';

// The empty, blank and non-string entries are dropped, so a single address comes back.
it('a preview URL maps back to its file path', async () => {
  const [address = ''] = await host.call(channels.fileUrls, [picture, '', ' ', 7 as never]);
  expect(await shown(address)).toBe(picture);
  expect(localPreviewUrl('/a/b.png')).toBe('orvx-local://preview/L2EvYi5wbmc');
  // None yields an absolute path: the first holds none, YQ decodes to the relative "a", and x is
  // no URL at all.
  for (const other of ['orvx-local://preview/', 'orvx-local://preview/YQ', 'x'])
    expect(await shown(other)).toBe('');
});

it('scaled previews are cached and rebuilt when the picture changes', async () => {
  const large = join(folder, '大.jpg');
  const ground = { create: { width: 900, height: 600, channels: 3 as const, background: '#a34' } };
  // Taken with the camera held upright.
  await sharp(ground).withMetadata({ orientation: 6 }).toFile(large);
  const first = scaledPreviewUrl(localPreviewUrl(large), 320);
  // Asked for at the same time, both requests must end in the same copy.
  const [copy, same] = await Promise.all([shown(first), shown(first)]);
  expect(copy).toBe(same);
  // Orientation 6 turns 900 × 600 into 600 × 900, so a width of 320 gives a height of 900 × 320 /
  // 600 = 480.
  expect(await sharp(copy).metadata()).toMatchObject({ width: 320, height: 480, format: 'webp' });
  const made = statSync(copy).mtimeMs;
  expect(statSync(await shown(first)).mtimeMs).toBe(made);
  // Changes just the file's times, not its bytes; that alone must lead to a new copy.
  utimesSync(large, 1, 1);
  expect(await shown(first)).not.toBe(copy);

  // Saving, opening and existence checks use the original picture.
  expect(localPreviewPath(first)).toBe(large);
  // No picture, and a width that no page asks for.
  expect(await shown(`${localPreviewUrl(picture)}?w=320`)).toBe(picture);
  expect(await shown(`${localPreviewUrl(large)}?w=321`)).toBe(large);
});

it('a picture with too many pixels has no preview, instead of its original', async () => {
  const huge = join(folder, 'huge.png');
  const png = await sharp({ create: { width: 1, height: 1, channels: 3, background: '#a34' } })
    .png()
    .toBuffer();
  // Width and height stand at bytes 16 and 20 of a PNG. Together they now claim 100,010,000
  // pixels, though the file holds one.
  png.writeUInt32BE(10_000, 16);
  png.writeUInt32BE(10_001, 20);
  // The header's checksum covers its type and data, bytes 12 to 28. Without a new one the file
  // would be damaged rather than too large.
  png.writeUInt32BE(crc32(png.subarray(12, 29)), 29);
  writeFileSync(huge, png);
  expect(await shown(scaledPreviewUrl(localPreviewUrl(huge), 320))).toBe('');
});

// Columns: the asset, the plain answer, and the answer with confirmMissing, where a text is the
// message of the expected error. Only a missing file or a path below a file gives a certain "no".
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
  // Turns a rejection into its message, so that answers and errors compare in one column.
  expect(await answer.catch((error) => error.message)).toBe(confirmed);
});
