import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { testHost } from '../../host/bridge/testing/testHost';
import { localPreviewUrl } from '../../host/results/assetSource';
import { sliceGeneratedImage } from '../../host/results/sliceGeneratedImage';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { inTurn } from './inTurn';

/** Cutting a large collage into six files, against merely decoding it: the slower of PNG and JPEG. */
export const name = 'tiles';
export const aim = { goal: 1.05, atMost: 1.3 };

const [width, height] = [4096, 6144];

export async function measure(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-tiles-'));
  const before = process.cwd();
  // A development start keeps its cache in the folder that it was started in.
  process.chdir(folder);
  try {
    const collage = await drawCollage();
    const ratios: number[] = [];
    for (const content of [
      await collage.clone().png().toBuffer(),
      await collage.jpeg({ quality: 92 }).toBuffer(),
    ]) {
      ratios.push(await compare(content, folder));
    }
    return Math.max(...ratios);
  } finally {
    process.chdir(before);
    rmSync(folder, { recursive: true });
  }
}

async function compare(content: Buffer, folder: string): Promise<number> {
  const path = join(folder, 'collage');
  writeFileSync(path, content);
  const host = testHost();
  const request = { url: localPreviewUrl(path), rows: 3, cols: 2, baseName: 'collage' };
  return inTurn(
    () => time(() => sharp(readFileSync(path)).raw().toBuffer()),
    async () => {
      const taken = await time(() => sliceGeneratedImage(host, request));
      rmSync(join(folder, 'cache'), { recursive: true });
      return taken;
    },
  );
}

async function time(step: () => Promise<unknown>): Promise<number> {
  const started = performance.now();
  await step();
  return performance.now() - started;
}

/** Six photographs with the grain that pictures of this size have. */
async function drawCollage() {
  const photos = ['arch', 'coast', 'garment', 'stack-flask', 'w-knit', 'beach-tumbler'];
  const edge = width / 2;
  const tiles = photos.map(async (photo, index) => {
    const path = join(projectRoot, 'service/pictures', `${photo}.webp`);
    const input = await sharp(path).resize(edge, edge).png({ compressionLevel: 1 }).toBuffer();
    return { input, left: (index % 2) * edge, top: Math.floor(index / 2) * edge };
  });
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
  return sharp(drawn.data, { raw: drawn.info });
}
