/*
 * Checks two refusals of `openPicture`: SVG input, and a header that claims more pixels than the
 * limit. The second test edits the width and height in a tiny PNG, so no huge picture is needed.
 */
import { crc32 } from 'node:zlib';
import { expect, it } from 'vitest';
import { openPicture } from './openPicture';

it('refuses SVG, which can name further files', async () => {
  const svg = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4"/>');
  await expect(openPicture(svg).metadata()).rejects.toThrow('unsupported image format');
});

it('refuses a small file that claims more than 100 million pixels', async () => {
  const raw = { width: 1, height: 1, channels: 3 } as const;
  const png = await openPicture(Buffer.alloc(3), { raw }).png().toBuffer();
  const claiming = (width: number, height: number) => {
    png.writeUInt32BE(width, 16);
    png.writeUInt32BE(height, 20);
    // The chunk's checksum covers its type and data, bytes 12 to 28, and must match the new size.
    // 10,000 × 10,000 is exactly the limit and passes; one more row does not.
    png.writeUInt32BE(crc32(png.subarray(12, 29)), 29);
    return openPicture(png).metadata();
  };
  expect(await claiming(10_000, 10_000)).toMatchObject({ width: 10_000 });
  await expect(claiming(10_000, 10_001)).rejects.toThrow('pixel limit');
});
