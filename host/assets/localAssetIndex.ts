import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { LocalAssetPageRecord, LocalAssetRecord } from '../../contracts/bridge/assetChannels';
import { recordsIn } from '../../contracts/values/records';
import { uniqueStamp } from '../../contracts/values/stamps';
import { copyContent } from '../files/copyContent';
import { errorCode } from '../files/errorCode';
import { queuePerKey, replaceFile } from '../files/replaceFile';
import { localPreviewUrl } from '../results/assetSource';
import { AssetListing } from './AssetListing';

/** The host, for its own folder. */
export interface LibraryOwner {
  readonly userData: string;
}

export const localAssetRoot = (owner: LibraryOwner): string => join(owner.userData, 'orvanta', 'assets');
const indexPath = (owner: LibraryOwner): string => join(localAssetRoot(owner), 'asset-index.json');

/** For looking only: an index that can't be read shows as an empty library. */
export async function readLocalAssetIndex(owner: LibraryOwner): Promise<LocalAssetRecord[]> {
  return readIndex(indexPath(owner)).catch(() => []);
}

const listings = new WeakMap<LocalAssetRecord[], AssetListing>();

/** Sorted once for each version of the index. */
export async function readAssetListing(owner: LibraryOwner): Promise<AssetListing> {
  const index = await readLocalAssetIndex(owner);
  const listing = listings.get(index) ?? new AssetListing(index);
  listings.set(index, listing);
  return listing;
}

/** Gives the index to one operation at a time. Whoever changes it calls `write` before touching files for good. */
export function withLocalAssetIndex<Result>(
  owner: LibraryOwner,
  operation: (index: LocalAssetRecord[], write: () => Promise<void>) => Promise<Result>,
): Promise<Result> {
  const path = indexPath(owner);
  return queuePerKey(path, async () => {
    const index = await readIndexToChange(path);
    try {
      return await operation(index, async () => {
        await replaceFile(path, indexText(index));
        listings.delete(index);
        keep(path, await stampOf(path), index);
      });
    } catch (error) {
      // It may have been changed, but not written.
      lastRead.delete(path);
      throw error;
    }
  });
}

/** What is taken for empty here is written back as empty: only a library that was never used may be. */
async function readIndexToChange(path: string): Promise<LocalAssetRecord[]> {
  try {
    return await readIndex(path);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    if (errorCode(error)) throw error;
    await copyContent(path, path.replace(/\.json$/, `-damaged-${uniqueStamp()}.json`));
    return [];
  }
}

/** A large index takes a second to read, and who chooses several materials needs it for each of them. */
const KEPT_MS = 60_000;
const lastRead = new Map<string, { stamp: string; index: LocalAssetRecord[]; end: NodeJS.Timeout }>();

async function readIndex(path: string): Promise<LocalAssetRecord[]> {
  const stamp = await stampOf(path);
  const last = lastRead.get(path);
  const index = last?.stamp === stamp ? last.index : parseIndex(await readFile(path, 'utf8'));
  keep(path, stamp, index);
  return index;
}

function keep(path: string, stamp: string, index: LocalAssetRecord[]): void {
  clearTimeout(lastRead.get(path)?.end);
  const end = setTimeout(() => lastRead.delete(path), KEPT_MS).unref();
  lastRead.set(path, { stamp, index, end });
}

/** Another one after every change of the file. */
async function stampOf(path: string): Promise<string> {
  const { ino, size, mtimeNs } = await stat(path, { bigint: true });
  return [ino, size, mtimeNs].join();
}

const RECORDS_PER_WRITE = 200;

/** `JSON.stringify(index, null, 2)` in pieces, so that a large index is never held as one text. */
function* indexText(index: readonly LocalAssetRecord[]): Generator<string> {
  for (let start = 0; start < index.length; start += RECORDS_PER_WRITE) {
    const list = JSON.stringify(index.slice(start, start + RECORDS_PER_WRITE), null, 2);
    yield (start === 0 ? '[' : ',') + list.slice(1, -2);
  }
  yield index.length === 0 ? '[]' : '\n]';
}

function parseIndex(text: string): LocalAssetRecord[] {
  const list: unknown = JSON.parse(text);
  if (!Array.isArray(list)) throw new Error('The index is no list');
  return recordsIn(list).filter(({ id }) => typeof id === 'string') as unknown as LocalAssetRecord[];
}

export function countUse(asset: LocalAssetRecord): void {
  const now = new Date().toISOString();
  Object.assign(asset, { lastUsedAt: now, updatedAt: now, usageCount: (asset.usageCount ?? 0) + 1 });
}

/** A record with the addresses under which pages show its file. */
export function localAssetToRenderer(asset: LocalAssetRecord): LocalAssetPageRecord {
  const { filePath, thumbnailPath } = asset;
  const previewUrl = filePath ? localPreviewUrl(filePath) : '';
  const hasOwnThumbnail = thumbnailPath && thumbnailPath !== filePath;
  const thumbnailUrl = hasOwnThumbnail ? localPreviewUrl(thumbnailPath) : previewUrl;
  return { ...asset, previewUrl, thumbnailUrl };
}
