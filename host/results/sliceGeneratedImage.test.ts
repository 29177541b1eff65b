/*
 * Checks how a collage is cut into tiles, mostly by calling the slice channel on a test host and
 * comparing decoded pixels with the same areas of the source. Other cases call the slicing
 * function, the job writer or the worker distribution directly, where they need to inject a
 * refusal or a failing writer. Pictures are computed rather than loaded, and the files go into one
 * temporary folder that is removed after the last case, so each case uses its own file names or
 * subfolders there.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import type { SliceGeneratedImageRequest } from '../../contracts/bridge/resultChannels';
import { testHost } from '../bridge/testing/testHost';
import { openPicture } from '../files/openPicture';
import { localPreviewPath, localPreviewUrl } from './assetSource';
import { distributeSliceJobs, sliceWorkerCount, writePngSlicesWithWorkers } from './pngSliceWorkers';
import { registerResultChannels } from './registerResultChannels';
import { sliceGeneratedImage } from './sliceGeneratedImage';
import { type SliceJob, writeSliceJobs } from './writeSliceJobs';

/**
 * Made while the module loads, because the mocked working directory below needs the path before a
 * host is created.
 */
const folder = mkdtempSync(join(tmpdir(), 'orvanta-slices-'));
// Where a development start keeps its cache.
vi.spyOn(process, 'cwd').mockReturnValue(folder);
afterAll(() => rmSync(folder, { recursive: true }));

type Channels = 1 | 2 | 3 | 4;

/** A picture in which every pixel differs from its neighbours. */
function picture(width: number, height: number, channels: Channels = 3) {
  const data = Buffer.alloc(width * height * channels);
  // A buffer keeps the low byte only: indexes 0, 1 and 2 give 0, 989 and 1979, stored as 0, 221
  // and 187. The values are the same in each run, and a tile that is off by a pixel won't match
  // its source area.
  for (let index = 0; index < data.length; index++) data[index] = (index * 7919) >>> 3;
  return openPicture(data, { raw: { width, height, channels } });
}

/**
 * Compares pictures by content, not by file: both sides are decoded to raw RGBA, so compression
 * and a missing alpha channel make no difference. With `area`, only that part of the picture is
 * returned.
 */
const pixelsOf = (
  bytes: Uint8Array | string,
  area?: Parameters<ReturnType<typeof picture>['extract']>[0],
) => {
  const opened = openPicture(bytes as Uint8Array);
  // The workers used on Windows write tiles with an alpha channel.
  return (area ? opened.extract(area) : opened).ensureAlpha().raw().toBuffer();
};

let number = 0;
function cut(bytes: Uint8Array, request: Omit<SliceGeneratedImageRequest, 'url'>) {
  const host = testHost();
  registerResultChannels(host);
  // The counter keeps a second collage in the same case from overwriting the first. The name has
  // no extension, so it tells nothing about the format.
  const path = join(folder, `${++number}`);
  writeFileSync(path, bytes);
  return host.call(channels.sliceGeneratedImage, { url: localPreviewUrl(path), ...request });
}

it.each([
  ['PNG', 3],
  ['PNG with transparency', 4],
  ['grey PNG', 1],
  ['JPEG', 3],
] as const)('tiles of a %s are pixel-exact', async (kind, channels) => {
  const source = picture(300, 200, channels);
  const bytes = await (kind === 'JPEG' ? source.jpeg() : source.png()).toBuffer();
  // Six cells of 100 by 100 pixels, of which only the first four are wanted. A ratio of 3:4 leaves
  // 75 by 100 of each cell.
  const reply = await cut(bytes, {
    rows: 2,
    cols: 3,
    displayOutputCount: 4,
    tileRatio: '3:4',
    baseName: 'a/b',
  });
  expect(reply).toMatchObject({
    ok: true,
    grid: { rows: 2, cols: 3 },
    sourceSize: { width: 300, height: 200 },
  });
  // The pattern strips the folder and the unique stamp, which differ in each run. What remains
  // shows that the slash in the base name became an underscore and that numbering starts at 01.
  expect(reply.paths.map((path) => path.replace(/.*(a_b)_\d{14}_[\da-f-]{36}/, '$1'))).toEqual(
    [1, 2, 3, 4].map((tile) => `a_b_0${tile}.png`),
  );
  // The crop is centred: (100 - 75) / 2 is 12.5, expected as 13. The fourth tile starts the second
  // row, hence left 13 and top 100.
  const corners = [13, 113, 213, 13].map((left, index) => ({ left, top: index < 3 ? 0 : 100 }));
  for (const [index, corner] of corners.entries()) {
    const tile = await pixelsOf(reply.paths[index] ?? '');
    // The expected area comes from the encoded bytes, not from `source`, so the loss in the JPEG
    // case is on both sides and equality can still be exact.
    expect(tile.equals(await pixelsOf(bytes, { ...corner, width: 75, height: 100 }))).toBe(true);
    expect(localPreviewPath(reply.previewUrls[index] ?? '')).toBe(reply.paths[index]);
  }
});

it('buyer-show tiles partition the collage, with transparency flattened to white', async () => {
  const [baseName, rows, cols] = ['buyer_show_source', 2, 2];
  const bytes = await picture(101, 101, 4).png().toBuffer();
  const reply = await cut(bytes, {
    baseName,
    rows,
    cols,
    outputFormat: 'jpeg',
    jpegQuality: 100,
    tileRatio: '3:4',
  });
  // An odd side can't be halved: 101 becomes 50 and 51. In row order the tiles are 50x50, 51x50,
  // 50x51 and 51x51, which add up to the whole collage, so the requested 3:4 crop isn't applied
  // here.
  const sizes = [50, 51].flatMap((height) => [50, 51].map((width) => ({ width, height })));
  expect(reply.sliceSizes).toEqual(sizes);
  // 256 zero bytes are 8 by 8 pixels of four channels, all black and fully transparent. Dropping
  // the alpha channel without a white background would give black tiles.
  const empty = await openPicture(Buffer.alloc(256), { raw: { width: 8, height: 8, channels: 4 } })
    .png()
    .toBuffer();
  const [tile = ''] = (await cut(empty, { baseName, rows, cols, outputFormat: 'jpg' })).paths;
  expect(tile).toMatch(/_01\.jpg$/);
  // `pixelsOf` adds an opaque alpha of 255, so a white tile consists of that single value.
  expect(new Set(await pixelsOf(tile))).toEqual(new Set([255]));
});

it('a transposed detail collage is cut by its actual grid', async () => {
  const bytes = await picture(200, 400).png().toBuffer();
  // The picture is twice as high as wide, so three rows of two give cells of about 100 by 133,
  // against 67 by 200 for the requested grid.
  const reply = await cut(bytes, { baseName: 'detail_source', rows: 2, cols: 3, cacheSource: true });
  expect(reply).toMatchObject({ grid: { rows: 3, cols: 2 }, timings: { cache_source: true } });
  expect(readFileSync(reply.sourcePath).equals(bytes)).toBe(true);
});

// Each row has a title, a function that makes the file, extra request fields and the expected
// error. The truncated PNG keeps its header and loses its last 99 bytes, so reading the dimensions
// alone wouldn't reveal the damage.
it.each([
  ['an empty address', null, {}, 'Invalid URL'],
  [
    'no picture',
    async () => Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>'),
    {},
    'result image decode failed',
  ],
  [
    'half a picture',
    async () => (await picture(90, 90).png().toBuffer()).subarray(0, -99),
    {},
    'result image decode failed',
  ],
  [
    'a picture that lies on its side',
    () => picture(90, 90).withMetadata({ orientation: 6 }).jpeg().toBuffer(),
    {},
    'RESULT_IMAGE_REQUIRES_ORIENTATION_NORMALIZATION',
  ],
  [
    'too few pixels for whole photos',
    () => picture(1, 9).png().toBuffer(),
    { baseName: 'buyer_show_source' },
    '母图尺寸不足，无法完整四切，请保留原母图',
  ],
])('%s is refused', async (_, make, request, error) => {
  const host = testHost();
  registerResultChannels(host);
  const wish = { rows: 2, cols: 2, ...request };
  // Without a maker no file is written, and the empty address itself goes to the channel.
  const reply = await (make
    ? cut(await make(), wish)
    : host.call(channels.sliceGeneratedImage, { url: '', ...wish }));
  // Compares the whole reply, so a failure that also returned some paths would not pass.
  expect(reply).toEqual({
    ok: false,
    sourcePath: '',
    sourcePreviewUrl: '',
    paths: [],
    previewUrls: [],
    error,
  });
});

it('an external caller authorises each file, and no file is replaced', async () => {
  const directory = join(folder, 'granted');
  const source = { bytes: await picture(64, 64).png().toBuffer(), contentType: 'image/png' };
  const asked: string[] = [];
  const authorizeWrite = async (path: string) => {
    asked.push(path);
    if (asked.length === 4) throw new Error('no longer granted');
  };
  const request = { url: '', rows: 2, cols: 2, cacheSource: true };
  // Called directly, as the channel's handler would turn the error into a reply. The bytes are
  // handed over in `source`, so the address can stay empty.
  const cutting = sliceGeneratedImage(testHost(), request, { directory, source, authorizeWrite });
  await expect(cutting).rejects.toThrow('no longer granted');
  // Permission is asked before each write: the refused fourth path was never created, while the
  // three files written before it stay.
  expect(asked.map((path) => existsSync(path))).toEqual([true, true, true, false]);
});

it('worker threads write the same tiles as the ordinary encoder, which takes over when they fail', async () => {
  const [width, height] = [120, 90];
  const mother = { bytes: await picture(width, height, 4).png().toBuffer(), width, height };
  const jobs = (name: string): SliceJob[] => {
    mkdirSync(join(folder, name));
    const rect = { width: 41, height: 40 };
    return [0, 1, 2, 3, 4].map((index) => {
      const outputPath = join(folder, name, `${index}.png`);
      // The areas overlap but stay inside the picture: the last one ends at x = 47 + 41 = 88 of
      // 120, and the lower ones end at y = 50 + 40 = 90, exactly on the bottom edge.
      return { index, outputPath, x: 7 + index * 10, y: index < 3 ? 3 : 50, ...rect };
    });
  };
  const png = { format: 'png', quality: 92 } as const;
  // Null means no worker writer, which makes these tiles the reference for the two runs below.
  await writeSliceJobs(mother, jobs('ordinary'), png, null);
  await writeSliceJobs(mother, jobs('workers'), png, writePngSlicesWithWorkers);
  const failed = vi.spyOn(console, 'error').mockReturnValue();
  // Fails halfway: the first job keeps its real path and the others point into a folder that
  // doesn't exist. The ordinary encoder must then deliver all five tiles, even if the first has
  // already been written.
  await writeSliceJobs(mother, jobs('fallback'), png, async (picture, [first, ...others]) => {
    const unwritable = others.map((job) => ({ ...job, outputPath: join(folder, 'nowhere', 'x.png') }));
    await writePngSlicesWithWorkers(picture, [...(first ? [first] : []), ...unwritable]);
  });
  // Shows that the workers really failed. Otherwise the pixel comparison below could pass without
  // the fallback having run.
  expect(failed.mock.lastCall?.[1]).toMatchObject({ message: expect.stringContaining('ENOENT') });
  failed.mockRestore();
  for (const name of readdirSync(join(folder, 'ordinary'))) {
    const expected = await pixelsOf(join(folder, 'ordinary', name));
    expect((await pixelsOf(join(folder, 'workers', name))).equals(expected)).toBe(true);
    expect((await pixelsOf(join(folder, 'fallback', name))).equals(expected)).toBe(true);
  }
});

it('tiles are distributed evenly, and one processor stays free', () => {
  // Jobs are dealt out in turn, so with four lists job 4 joins job 0. Nine jobs on eight
  // processors still give four lists, and no list is more than one job longer than another.
  expect(distributeSliceJobs([0, 1, 2, 3, 4, 5, 6, 7, 8], sliceWorkerCount(9, 8))).toEqual([
    ...[
      [0, 4, 8],
      [1, 5],
      [2, 6],
      [3, 7],
    ],
  ]);
  // With two processors a single worker remains, which gets both jobs in order.
  expect(distributeSliceJobs(['a', 'b'], sliceWorkerCount(2, 2))).toEqual([['a', 'b']]);
});

it('tiles that are saved are removed, and no other file is', async () => {
  const host = testHost();
  registerResultChannels(host);
  const collage = join(folder, 'collage.png');
  writeFileSync(collage, await picture(8, 8).png().toBuffer());
  const request = { url: localPreviewUrl(collage), rows: 2, cols: 2 };
  const { previewUrls, paths } = await host.call(channels.sliceGeneratedImage, request);
  // The first tile is left out of the removal call, to show that only the tiles named there
  // disappear.
  const [kept = '', ...saved] = previewUrls;
  const aside = join(folder, 'preview', '..', 'collage.png');
  await host.call(channels.removeTiles, [...saved, localPreviewUrl(collage), localPreviewUrl(aside), '']);
  // The filter keeps the order of the list, so the remaining tile comes before the collage, which
  // survives although its own address was passed for removal.
  expect([...paths, collage].filter(existsSync)).toEqual([localPreviewPath(kept), collage]);
});
