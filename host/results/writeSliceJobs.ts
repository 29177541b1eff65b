import { rm } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import type { Sharp } from 'sharp';
import { openPicture } from '../files/openPicture';
import { writeWhole } from '../files/writeWhole';
import { writePngSlicesWithWorkers } from './pngSliceWorkers';

/** An encoded picture with the size from its header. */
export interface Mother {
  bytes: Uint8Array;
  width: number;
  height: number;
}

/** One tile: whole pixels inside the picture. */
export interface SliceJob {
  index: number;
  outputPath: string;
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface TileFormat {
  format: 'png' | 'jpeg';
  /** Of JPEG tiles. */
  quality: number;
}

/** Leaves two threads of the host's pool to other work. */
const MOST_PASSES = 6;

export type PngWorkers = typeof writePngSlicesWithWorkers;

/**
 * On Windows several PNG tiles are encoded in worker threads; if those fail, the default encoder writes all of them.
 */
export async function writeSliceJobs(
  mother: Mother,
  jobs: SliceJob[],
  format: TileFormat,
  pngWorkers: PngWorkers | null = process.platform === 'win32' ? writePngSlicesWithWorkers : null,
): Promise<void> {
  if (pngWorkers && format.format === 'png' && jobs.length > 1) {
    try {
      return await pngWorkers(mother, jobs);
    } catch (error) {
      console.error('[orvx] the tiles are written without workers', error);
    }
  }
  const hasThreadForEach = jobs.length <= Math.min(MOST_PASSES, availableParallelism());
  // A pass doesn't say whether reading or writing failed; the second attempt does.
  if (hasThreadForEach && (await writeTileByTile(mother, jobs, format))) return;
  await writeRowByRow(mother, jobs, format);
}

/**
 * Decodes, encodes and writes each tile in a pass of its own, all at once, so that nothing is kept in between. False
 * when one failed; its file is removed.
 */
async function writeTileByTile({ bytes }: Mother, jobs: SliceJob[], format: TileFormat): Promise<boolean> {
  const write = async ({ x, y, width, height, outputPath }: SliceJob) => {
    try {
      const tile = openPicture(bytes, { sequentialRead: true }).extract({ left: x, top: y, width, height });
      await encodeAs(tile, format).toFile(outputPath);
      return true;
    } catch {
      await rm(outputPath, { force: true }).catch(() => {});
      return false;
    }
  };
  // The last tile takes the longest to reach, so it goes first.
  return (await Promise.all(jobs.toReversed().map(write))).every(Boolean);
}

export function failDecoding(cause: unknown): never {
  throw new Error('result image decode failed', { cause });
}

/**
 * Reads each row of tiles by itself, all at once, and encodes it while the rows below it are still being read.
 * Reading the upper rows several times costs less than waiting for the whole picture.
 */
async function writeRowByRow(mother: Mother, jobs: SliceJob[], format: TileFormat): Promise<void> {
  const rows = new Map<number, SliceJob[]>();
  for (const job of jobs) rows.set(job.y, [...(rows.get(job.y) ?? []), job]);
  // The lowest row takes the longest to reach, so it goes first.
  const fromBelow = [...rows].reverse();
  await Promise.all(
    fromBelow.map(async ([top, row]) => {
      // Rounding may have made one of them a pixel higher.
      const height = Math.max(...row.map((job) => job.height));
      const pixels = await readPixels(mother, top, height);
      await Promise.all(row.map((job) => writeTile(job, encodeTile(pixels, job, format))));
    }),
  );
}

export async function writeTile({ outputPath }: SliceJob, tile: Sharp, flag?: string): Promise<void> {
  await writeWhole(outputPath, await tile.toBuffer(), flag);
}

/** The pixels of some of a picture's lines. */
export interface Pixels {
  data: Buffer;
  top: number;
  raw: { width: number; height: number; channels: 1 | 2 | 3 | 4 };
}

export async function readPixels({ bytes, width }: Mother, top: number, height: number): Promise<Pixels> {
  const { data, info } = await openPicture(bytes, { sequentialRead: true })
    .extract({ left: 0, top, width, height })
    .raw()
    .toBuffer({ resolveWithObject: true })
    .catch(failDecoding);
  return { data, top, raw: info };
}

export function encodeTile({ data, top, raw }: Pixels, job: SliceJob, format: TileFormat): Sharp {
  const { x, y, width, height } = job;
  return encodeAs(openPicture(data, { raw }).extract({ left: x, top: y - top, width, height }), format);
}

export function encodeAs(tile: Sharp, { format, quality }: TileFormat): Sharp {
  // JPEG has no transparency, which would turn black without a background.
  if (format === 'jpeg') return tile.flatten({ background: '#fff' }).jpeg({ quality });
  return tile.png({ compressionLevel: 2, adaptiveFiltering: false });
}
