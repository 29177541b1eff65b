/*
 * Changes, deletes and reads single assets by id. Changes and deletions run in the index's queue,
 * where they alter the list in place and then write it; a read takes the index without waiting for
 * the queue. Uses gather in a map per user-data folder until one queued operation writes them
 * together. An unknown id is an error, except in a deletion, which reports that nothing was
 * deleted.
 */
import { readFile, rm } from 'node:fs/promises';
import { extname, resolve } from 'node:path';
import type {
  LocalAssetChanges,
  LocalAssetPageRecord,
  LocalAssetRecord,
  MediaFileResult,
} from '../../contracts/bridge/assetChannels';
import { asPlainObject } from '../../contracts/values/records';
import { retryWhileHeld } from '../../desktop/system/retryWhileHeld';
import { detectImageExtension } from '../files/fileSignatures';
import { isPathInside } from '../files/installFolders';
import { cleanTags } from './importLocalAssets';
import {
  countUse,
  keepDeletedId,
  type LibraryOwner,
  localAssetRoot,
  localAssetToRenderer,
  readLocalAssetIndex,
  withLocalAssetIndex,
} from './localAssetIndex';
import { kindFromAssetType, normalizeLocalAssetType } from './localAssetTypes';

const longestName = 80;
const mostTags = 20;

export function updateLocalAsset(
  owner: LibraryOwner,
  changes: LocalAssetChanges,
): Promise<{ ok: true; item: LocalAssetPageRecord }> {
  const id = requiredId(changes?.id);
  return withLocalAssetIndex(owner, async (index, write) => {
    const asset = find(index, id);
    const { name, type, tags, favorite, metadata } = changes;
    // A blank name is ignored, so an asset can't lose its name.
    if (typeof name === 'string' && name.trim()) asset.name = name.trim().slice(0, longestName);
    if (type !== undefined) {
      // Only the record changes: the file stays in the folder where it was stored.
      asset.type = normalizeLocalAssetType(type, asset.type);
      asset.kind = kindFromAssetType(asset.type);
    }
    if (Array.isArray(tags)) asset.tags = cleanTags(tags).slice(0, mostTags);
    if (typeof favorite === 'boolean') asset.favorite = favorite;
    // Merged key by key, so keys that aren't given remain.
    asset.metadata = { ...asset.metadata, ...asPlainObject(metadata) };
    asset.updatedAt = new Date().toISOString();
    await write();
    return { ok: true, item: localAssetToRenderer(asset) };
  });
}

/** Removes a record, and its file when that is the library's own copy. */
export function deleteLocalAsset(
  owner: LibraryOwner,
  given: unknown,
): Promise<{ ok: true; deleted: boolean }> {
  const id = requiredId(given);
  return withLocalAssetIndex(owner, async (index, write) => {
    const place = index.findIndex((asset) => asset.id === id);
    const [asset] = place < 0 ? [] : index.splice(place, 1);
    if (!asset) return { ok: true, deleted: false };
    // Noted before the record goes, so that a failure between the two steps can't lose the id.
    await keepDeletedId(localAssetRoot(owner), id);
    // Write the index first: otherwise a full disk would leave a record without its file.
    await write();
    // An image's thumbnail is usually the file itself; the set removes it once.
    for (const path of new Set([asset.filePath, asset.thumbnailPath])) {
      // An index may name files anywhere on the disk, so only those inside the library's root are
      // removed.
      const isOwn = path && isPathInside(localAssetRoot(owner), resolve(path));
      if (isOwn) await rm(path, { force: true }).catch(() => {});
    }
    return { ok: true, deleted: true };
  });
}

/** Reads an asset's file and counts the use. */
export async function readLocalAssetFile(owner: LibraryOwner, id: unknown): Promise<MediaFileResult> {
  const asset = find(await readLocalAssetIndex(owner), String(id ?? '').trim());
  const bytes = await retryWhileHeld(() => readFile(asset.filePath));
  // Not awaited: the bytes are returned without waiting for the index.
  countUseLater(owner, asset.id);
  return { ok: true, id: asset.id, name: fileName(asset, bytes), mimeType: asset.mimeType, bytes };
}

/** Ids whose use isn't written to the index yet, by user-data folder. */
const used = new Map<string, string[]>();

/** Counts a use in the background, batching several into one write. */
function countUseLater(owner: LibraryOwner, id: string): void {
  const { userData } = owner;
  const waiting = used.get(userData);
  // An operation is already queued and will take this id along.
  if (waiting) return void waiting.push(id);
  used.set(userData, [id]);
  withLocalAssetIndex(owner, async (index, write) => {
    const ids = used.get(userData) ?? [];
    // Cleared before the write, so a use that arrives meanwhile starts a new batch instead of
    // being lost.
    used.delete(userData);
    // An id that is listed twice counts twice, and one whose asset was deleted meanwhile is passed
    // over.
    for (const asset of index) for (const one of ids) if (one === asset.id) countUse(asset);
    await write();
  }).catch(() => used.delete(userData));
}

/** Services detect pictures by file name, so a missing extension is added. */
function fileName({ originalFileName, name, kind }: LocalAssetRecord, bytes: Uint8Array): string {
  const given = originalFileName || name;
  const extension = kind === 'image' && !extname(given) ? detectImageExtension(bytes) : '';
  return extension ? `${given}.${extension}` : given;
}

/**
 * Its callers run it before they queue, so a blank id throws at once, not as a rejected promise.
 */
function requiredId(value: unknown): string {
  const id = String(value ?? '').trim();
  if (!id) throw new Error('缺少资产 ID');
  return id;
}

function find(index: LocalAssetRecord[], id: string): LocalAssetRecord {
  const asset = index.find((entry) => entry.id === id);
  if (!asset) throw new Error('资产不存在');
  return asset;
}
