/*
 * Runs the same operations against the simulated world and the real host code, and compares the
 * outcomes. The first test plays each disk operation on two small files, then compares its answer
 * and the contents left behind. The second cuts a collage with both implementations and compares
 * the number of tiles. The expected values come from the real side and are not written down here,
 * so a new case needs only its input.
 */
import * as realDisk from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import type { SliceGeneratedImageRequest } from '../../contracts/bridge/resultChannels';
import { testHost } from '../../host/bridge/testing/testHost';
import { errorCode } from '../../host/files/errorCode';
import { localPreviewUrl } from '../../host/results/assetSource';
import { sliceForPage } from '../../host/results/sliceForPage';
import { pictureBytes } from './world/pictureBytes';
import { SimulatedDisk } from './world/SimulatedDisk';
import { sliceTiles } from './world/sliceTiles';

// The simulated disk and collage cutting must behave like the real ones.

type Disk = Pick<
  SimulatedDisk,
  'copyFile' | 'link' | 'open' | 'readFile' | 'rename' | 'stat' | 'writeFile'
> & {
  /**
   * Declared apart with loose options, so that one signature fits both disks.
   */
  rm(path: string, options: object): Promise<void>;
};

test.each<[string, (disk: Disk, at: (name: string) => string) => Promise<unknown>]>([
  ['a link to a free name', (disk, at) => disk.link(at('a'), at('c'))],
  ['a link to a taken name', (disk, at) => disk.link(at('a'), at('b'))],
  ['a link from a missing file', (disk, at) => disk.link(at('c'), at('d'))],
  ['a copy over a file', (disk, at) => disk.copyFile(at('a'), at('b'))],
  ['a rename over a file', (disk, at) => disk.rename(at('a'), at('b'))],
  ['the size of a missing file', (disk, at) => disk.stat(at('c'))],
  ['removing the folder', (disk, at) => disk.rm(at(''), { recursive: true, force: true })],
  [
    'a read across the end',
    async (disk, at) => {
      // The file holds the five bytes of "first". Reading up to nine from position 2 gives three,
      // "rst", and `bytesRead` keeps the unused rest of the buffer out of the answer.
      const file = await disk.open(at('a'));
      const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(9), position: 2 });
      await file.close();
      return buffer.toString('utf8', 0, bytesRead);
    },
  ],
])('the simulated disk answers %s like the real one', async (_, operate) => {
  const { userData } = testHost();
  const at = (name: string) => join(userData, name);
  const play = async (disk: Disk) => {
    await disk.writeFile(at('a'), 'first');
    await disk.writeFile(at('b'), 'second');
    // A failure becomes its error code, so it can be compared like any other answer.
    const answer = await operate(disk, at).catch(errorCode);
    // The names a, b and c are read back too, which shows what an operation overwrote, moved or
    // removed even if both answers are equal. A file that is gone shows as its error code.
    return [
      answer,
      ...(await Promise.all([...'abc'].map((name) => disk.readFile(at(name)).then(String, errorCode)))),
    ];
  };
  const simulated = new SimulatedDisk({ delay: async () => {}, writeError: () => '', published() {} });
  expect(await play(simulated)).toEqual(await play(realDisk as unknown as Disk));
});

test.each<[Partial<SliceGeneratedImageRequest>, boolean]>([
  [{ rows: 2, cols: 2 }, true],
  [{ rows: 3, cols: 3, displayOutputCount: 6 }, true],
  [{}, true],
  [{ rows: 2, cols: 2 }, false],
])('cutting by %j (whole collage: %s) gives as many tiles as in the real host', async (request, isWhole) => {
  const host = testHost();
  vi.spyOn(process, 'cwd').mockReturnValue(host.userData);
  // Half of the bytes stand for a picture that was cut off: 1,001 bytes leave the first 500.
  const asSent = (bytes: Buffer) => (isWhole ? bytes : bytes.subarray(0, bytes.length >> 1));
  const path = join(host.userData, 'collage.png');
  // A side of 90 divides evenly by both grids, into tiles of 45 or 30 pixels.
  const collage = sharp({ create: { width: 90, height: 90, channels: 3, background: '#c84' } });
  await realDisk.writeFile(path, asSent(await collage.png().toBuffer()));
  const cut = { ...request, url: localPreviewUrl(path) };
  // Not caught, so the real host has to answer a cut-off picture with a list too; a rejection
  // would fail the test.
  const { previewUrls } = await sliceForPage(host, cut);
  expect(sliceTiles(asSent(pictureBytes('collage')), cut)).toHaveLength(previewUrls.length);
});
