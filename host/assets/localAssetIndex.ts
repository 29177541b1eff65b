import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  LocalAssetFilter,
  LocalAssetPageRecord,
  LocalAssetRecord,
} from '../../contracts/bridge/records';
import { recordsIn } from '../../contracts/values/records';
import { uniqueStamp } from '../../contracts/values/stamps';
import { copyContent } from '../files/copyContent';
import { errorCode } from '../files/errorCode';
import { queuePerKey, replaceFile } from '../files/replaceFile';
import { localPreviewUrl } from '../results/assetSource';
import { normalizeLocalAssetType } from './localAssetTypes';

/** The host, for its own folder. */
export interface LibraryOwner {
  readonly userData: string;
}

export const localAssetRoot = (owner: LibraryOwner): string => join(owner.userData, 'orvanta', 'assets');
const indexPath = (owner: LibraryOwner): string => join(localAssetRoot(owner), 'asset-index.json');

/** For looking only: an index that can't be read shows as an empty library. */
export async function readLocalAssetIndex(owner: LibraryOwner): Promise<LocalAssetRecord[]> {
  try {
    return parseIndex(await readFile(indexPath(owner), 'utf8'));
  } catch {
    return [];
  }
}

/** Gives the index to one operation at a time. Whoever changes it calls `write` before touching files for good. */
export function withLocalAssetIndex<Result>(
  owner: LibraryOwner,
  operation: (index: LocalAssetRecord[], write: () => Promise<void>) => Promise<Result>,
): Promise<Result> {
  const path = indexPath(owner);
  return queuePerKey(path, async () => {
    const index = await readIndexToChange(path);
    return operation(index, () => replaceFile(path, JSON.stringify(index, null, 2)));
  });
}

/** What is taken for empty here is written back as empty: only a library that was never used may be. */
async function readIndexToChange(path: string): Promise<LocalAssetRecord[]> {
  let text: string;
  try {
    text = await readFile(path, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
  try {
    return parseIndex(text);
  } catch {
    await copyContent(path, path.replace(/\.json$/, `-damaged-${uniqueStamp()}.json`));
    return [];
  }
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

/** Favourites first, then what was touched last. */
export function filterLocalAssets(
  index: LocalAssetRecord[],
  filter: LocalAssetFilter = {},
): LocalAssetRecord[] {
  const types = Array.isArray(filter.types)
    ? new Set(filter.types.map((type) => normalizeLocalAssetType(type)))
    : null;
  const { kind = 'all', favoriteOnly } = filter;
  const query = String(filter.query ?? '')
    .trim()
    .toLowerCase();
  return index
    .filter(
      (asset) =>
        (!types || types.has(asset.type)) &&
        (!kind || kind === 'all' || asset.kind === kind) &&
        (!favoriteOnly || asset.favorite) &&
        (!query || searchedText(asset).includes(query)),
    )
    .sort(
      (left, right) =>
        Number(Boolean(right.favorite)) - Number(Boolean(left.favorite)) ||
        compare(changedAt(right), changedAt(left)),
    );
}

const searchedText = ({ name, originalFileName, type, kind, source, tags }: LocalAssetRecord): string =>
  [name, originalFileName, type, kind, source, ...(tags ?? [])].join(' ').toLowerCase();

const changedAt = ({ updatedAt, createdAt }: LocalAssetRecord): string => updatedAt || createdAt || '';

const compare = (left: string, right: string): number => (left < right ? -1 : Number(left > right));
