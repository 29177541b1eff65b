/*
 * Draws one collage, encodes it as PNG and as JPEG, and times the host's cutting of each against a
 * floor made with sharp alone. `compare` writes the bytes to a file for the host, while the floor
 * reads them from memory. One client serves both cases, which run one after the other.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { localPreviewUrl } from '../../host/results/assetSource';
import { encodeAs } from '../../host/results/writeSliceJobs';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { launchClient, type TestClient } from '../client/launchClient';
import { type Comparison, inTurn } from './inTurn';

const [width, height] = [4096, 6144];
/**
 * Two columns and three rows of 2048-pixel squares fill the 4096 by 6144 collage exactly.
 */
const edge = width / 2;

/** The host cuts a large collage into six PNG files, against decoding it and encoding one tile. */
export async function compareTiles(): Promise<Comparison[]> {
  const collage = await drawCollage();
  const client = await launchClient();
  try {
    // The clone keeps the PNG output setting off the shared `collage`, which the JPEG case still
    // needs.
    return [
      { label: 'from PNG', ...(await compare(client, await collage.clone().png().toBuffer())) },
      { label: 'from JPEG', ...(await compare(client, await collage.jpeg({ quality: 92 }).toBuffer())) },
    ];
  } finally {
    await client.close();
  }
}

/** Both clocks start with the collage's bytes in memory. */
function compare({ page, root }: TestClient, content: Buffer): Promise<Comparison> {
  const path = join(root, 'collage');
  writeFileSync(path, content);

  // One pass to the last tile decodes every line, and is faster than keeping the pixels in between.
  const floor = async () => {
    const started = performance.now();
    // Starts at left 2048 and top 4096, the bottom right square.
    const lastTile = { left: width - edge, top: height - edge, width: edge, height: edge };
    const tile = sharp(content, { sequentialRead: true }).extract(lastTile);
    await encodeAs(tile, { format: 'png', quality: 100 }).toBuffer();
    return performance.now() - started;
  };
  const cut = async () => {
    // The clock runs inside the page, so the round trip from the bench to the page is not counted.
    const { taken, paths, timings, error } = await page.evaluate(async (url) => {
      const started = performance.now();
      const result = await orvanta.sliceGeneratedImage({ url, rows: 3, cols: 2, baseName: 'collage' });
      return { ...result, taken: performance.now() - started };
    }, localPreviewUrl(path));
    // Three rows by two columns must give six files; anything else would time a different job.
    if (paths.length !== 6 || !timings) throw new Error(`The collage was not cut: ${error}`);
    // Removed after the clock has stopped, so tiles do not pile up over the rounds.
    for (const tile of paths) rmSync(tile);
    // Takes off the host's fetching time, as the floor has no such step: 900 ms with 50 ms of
    // fetching counts as 850.
    return taken - timings.fetch_ms;
  };
  return inTurn(8, floor, cut);
}

/** Six photographs with the grain that pictures of this size have. */
async function drawCollage() {
  const photos = ['arch', 'coast', 'garment', 'stack-flask', 'w-knit', 'beach-tumbler'];
  const tiles = photos.map(async (photo, index) => {
    const path = join(projectRoot, 'service/pictures', `${photo}.webp`);
    const input = await sharp(path).resize(edge, edge).png({ compressionLevel: 1 }).toBuffer();
    // Index 3 lands at left 2048 and top 2048, the right square of the middle row.
    return { input, left: (index % 2) * edge, top: Math.floor(index / 2) * edge };
  });
  // Centred on middle grey, so soft light brightens and darkens about equally.
  const noise = { type: 'gaussian' as const, mean: 128, sigma: 6 };
  const grain = { create: { width, height, channels: 3 as const, background: '#888', noise } };
  const ground = { create: { width, height, channels: 3 as const, background: '#fff' } };
  const drawn = await sharp(ground)
    .composite([
      ...(await Promise.all(tiles)),
      { input: await sharp(grain).png({ compressionLevel: 1 }).toBuffer(), blend: 'soft-light' },
    ])
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  // Wraps finished pixels, so that neither encoding has to compose the collage again.
  return sharp(drawn.data, { raw: drawn.info });
}
