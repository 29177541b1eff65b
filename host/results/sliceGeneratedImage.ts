import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  SliceGeneratedImageRequest,
  SliceGeneratedImageResult,
} from '../../contracts/bridge/resultChannels';
import type { HostContext } from '../bridge/HostContext';
import { failureText } from '../cloud/failureText';
import { logLocalStep } from '../cloud/logLocalStep';
import { maskText } from '../cloud/maskText';
import { defaultCacheRoot } from '../files/installFolders';
import { openPicture } from '../files/openPicture';
import { writeWhole } from '../files/writeWhole';
import { type FetchedAsset, fetchAssetBuffer, localPreviewUrl } from './assetSource';
import { cachedExtension } from './cacheGeneratedAsset';
import { planSlices } from './planSlices';
import { readSliceRequest, type SliceRequestOptions } from './readSliceRequest';
import {
  encodeTile,
  failDecoding,
  type Mother,
  readPixels,
  type SliceJob,
  writeSliceJobs,
  writeTile,
} from './writeSliceJobs';

type Host = Pick<HostContext, 'cloud' | 'packaged' | 'userData'>;

/** For callers in the host that may write into one folder of the user's only. */
export interface ExternalSliceContext {
  /** Takes the place of the cache. */
  directory: string;
  /** The collage, fetched already. */
  source: FetchedAsset;
  /** Fails when the file may not be created. */
  authorizeWrite(path: string): Promise<void>;
}

const mostExternalPixels = 64_000_000;

/** Cuts a collage into its tiles. The files lie in the cache, where pages show them from. */
export async function sliceGeneratedImage(
  host: Host,
  request: SliceGeneratedImageRequest,
  external?: ExternalSliceContext,
): Promise<Required<Omit<SliceGeneratedImageResult, 'ok' | 'error'>>> {
  const wish = readSliceRequest(request);
  const lap = stopwatch();
  const root = external?.directory ?? defaultCacheRoot(host);
  const [asset] = await Promise.all([
    external?.source ?? fetchAssetBuffer(host, wish.url),
    mkdir(join(root, 'preview'), { recursive: true }),
    wish.cacheSource && mkdir(join(root, 'source'), { recursive: true }),
  ]);
  const fetch_ms = lap();

  const name = `${wish.baseName}_${sliceStamp()}`;
  const sourcePath = wish.cacheSource
    ? join(root, 'source', `${name}_source.${cachedExtension(wish.url, asset)}`)
    : '';
  // Runs in parallel with the cutting, and completes and logs even when that fails.
  const sourceKept = sourcePath
    ? observeBackgroundSourceWrite(host, sourcePath, keepSource(sourcePath, asset, external))
    : Promise.resolve();
  sourceKept.catch(() => {});
  if (external) await sourceKept;

  const mother = await readMother(asset.bytes);
  const decode_ms = lap();
  if (external) checkExternalSize(mother, wish);
  const { grid, jobs } = planSlices(mother, wish, join(root, 'preview', name));

  if (external) await writeOneByOne(mother, jobs, external);
  else await writeSliceJobs(mother, jobs, wish);
  const write_ms = lap();
  await sourceKept;
  const source_cache_ms = wish.cacheSource ? lap() : 0;

  const paths = jobs.map(({ outputPath }) => outputPath);
  return {
    sourceSize: { width: mother.width, height: mother.height },
    grid,
    sliceSizes: jobs.map(({ width, height }) => ({ width, height })),
    sourcePath,
    sourcePreviewUrl: sourcePath && localPreviewUrl(sourcePath),
    paths,
    previewUrls: paths.map(localPreviewUrl),
    timings: { fetch_ms, decode_ms, write_ms, source_cache_ms, cache_source: wish.cacheSource },
  };
}

/** Milliseconds since the previous call. */
function stopwatch(): () => number {
  let last = performance.now();
  return () => {
    const before = last;
    last = performance.now();
    return Math.round(last - before);
  };
}

/** A readable time, plus a suffix that separates two cuts in the same second. */
const sliceStamp = (): string =>
  `${new Date().toISOString().replace(/\D/g, '').slice(0, 14)}_${randomUUID()}`;

async function keepSource(
  path: string,
  { bytes }: FetchedAsset,
  external?: ExternalSliceContext,
): Promise<void> {
  await external?.authorizeWrite(path);
  await writeWhole(path, bytes, external && 'wx');
}

async function observeBackgroundSourceWrite(
  host: Host,
  sourcePath: string,
  pending: Promise<void>,
): Promise<void> {
  try {
    await pending;
  } catch (error) {
    const response = { source_path: maskText(sourcePath), error: failureText(error) || 'source_cache_error' };
    const step = { path: 'slice-generated-image', ok: false, status: 0, statusText: 'source-cache-error' };
    void logLocalStep(host, { ...step, response });
    throw error;
  }
}

/** Reads only the header; pixels are decoded per tile. */
async function readMother(bytes: Uint8Array): Promise<Mother> {
  const head = await openPicture(bytes).metadata().catch(failDecoding);
  // Cut as it lies in the file, it would come out sideways: the page's own way turns it upright first.
  if ((head.orientation ?? 1) !== 1) throw new Error('RESULT_IMAGE_REQUIRES_ORIENTATION_NORMALIZATION');
  return { bytes, width: head.width, height: head.height };
}

function checkExternalSize({ width, height }: Mother, { rows, cols }: SliceRequestOptions): void {
  if (width * height > mostExternalPixels || width < cols || height < rows) {
    throw new Error('INVALID_GRID_IMAGE_SIZE');
  }
}

async function writeOneByOne(
  mother: Mother,
  jobs: SliceJob[],
  external: ExternalSliceContext,
): Promise<void> {
  const pixels = await readPixels(mother, 0, mother.height);
  for (const job of jobs) {
    await external.authorizeWrite(job.outputPath);
    await writeTile(job, encodeTile(pixels, job, { format: 'png', quality: 100 }), 'wx');
  }
}
