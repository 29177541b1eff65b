import { join } from 'node:path';
import type { LocalAssetPageRecord, LocalAssetRecord } from '../../contracts/bridge/assetChannels';
import { recordsIn } from '../../contracts/values/records';
import { retryWhileHeld } from '../../desktop/system/retryWhileHeld';
import { errorCode } from '../files/errorCode';
import { jsonListPieces } from '../files/jsonListPieces';
import { ParsedFileCache } from '../files/ParsedFileCache';
import { readJsonList } from '../files/readJsonList';
import { queuePerKey, replaceFile } from '../files/replaceFile';
import { localPreviewUrl } from '../results/assetSource';
import { AssetListing } from './AssetListing';

export interface LibraryOwner {
  readonly userData: string;
}

export const localAssetRoot = (owner: LibraryOwner): string => join(owner.userData, 'orvanta', 'assets');
const indexPath = (owner: LibraryOwner): string => join(localAssetRoot(owner), 'asset-index.json');

const deletedIdsPath = (root: string): string => join(root, 'deleted-ids.json');

const readDeletedIds = (root: string): Promise<unknown[]> =>
  readJsonList(deletedIdsPath(root)).catch(() => []);

/** For `idForContent`, which makes the present ones anew from the file. */
export async function keepDeletedId(root: string, id: string): Promise<void> {
  if (/^asset_[\da-f]+$/.test(id)) return;
  const ids = new Set([...(await readDeletedIds(root)), id]);
  await replaceFile(deletedIdsPath(root), JSON.stringify([...ids]));
}

/**
 * It names the pictures made from the file, which have to be known after a deletion and another import, too. Earlier
 * versions ended it at random.
 */
export async function idForContent(root: string, hash: string): Promise<string> {
  const id = `asset_${hash.slice(0, 16)}`;
  const earlier = (await readDeletedIds(root)).findLast((each) => String(each).startsWith(id));
  return String(earlier ?? id);
}

const indexes = new ParsedFileCache(loadIndex);

/** For readers only: an unreadable index reads as empty. */
export async function readLocalAssetIndex(owner: LibraryOwner): Promise<LocalAssetRecord[]> {
  return indexes.read(indexPath(owner)).catch(() => []);
}

const listings = new WeakMap<LocalAssetRecord[], AssetListing>();

/** Sorted once for each version of the index. Throws when it can't be read. */
export async function readAssetListing(owner: LibraryOwner): Promise<AssetListing> {
  const index = await indexes.read(indexPath(owner)).catch((error): LocalAssetRecord[] => {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  });
  const listing = listings.get(index) ?? new AssetListing(index);
  listings.set(index, listing);
  return listing;
}

/** Indexes that were found damaged since the start. */
const damaged = new Set<string>();

/** The next change after a damage begins a new index, which lacks the earlier assets. */
export const lacksEarlierAssets = (owner: LibraryOwner): boolean => damaged.has(indexPath(owner));

/** Runs one operation on the index at a time. An operation calls `write` before it deletes any file. */
export function withLocalAssetIndex<Result>(
  owner: LibraryOwner,
  operation: (index: LocalAssetRecord[], write: () => Promise<void>) => Promise<Result>,
): Promise<Result> {
  const path = indexPath(owner);
  return queuePerKey(path, async () => {
    const index = (await indexes.readToChange(path)) ?? [];
    try {
      return await operation(index, async () => {
        await replaceFile(path, jsonListPieces(index));
        listings.delete(index);
        await indexes.written(path, index);
      });
    } catch (error) {
      // It may have been changed, but not written.
      indexes.forget(path);
      throw error;
    }
  });
}

async function loadIndex(path: string): Promise<LocalAssetRecord[]> {
  // To readers, an index that can't be read is an empty one, and a page would drop its pictures.
  const list = await retryWhileHeld(() => readJsonList(path)).catch((error) => {
    if (!errorCode(error)) damaged.add(path);
    throw error;
  });
  const records = recordsIn(list);
  return records.filter(({ id }) => typeof id === 'string') as unknown as LocalAssetRecord[];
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
