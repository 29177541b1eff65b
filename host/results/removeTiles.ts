/*
 * Deletes preview tiles that a page names, after checking that they lie in the tiles folder of the
 * cache.
 */
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { HostContext } from '../bridge/HostContext';
import { defaultCacheRoot } from '../files/installFolders';
import { parseAssetSource } from './assetSource';

export const tilesFolder = (host: Pick<HostContext, 'packaged' | 'userData'>): string =>
  join(defaultCacheRoot(host), 'preview');

/** Removes tiles that are saved elsewhere. Any other file stays. */
export async function removeTiles(
  host: Pick<HostContext, 'packaged' | 'userData'>,
  tiles: unknown,
): Promise<void> {
  const folder = tilesFolder(host);
  for (const tile of Array.isArray(tiles) ? tiles : []) {
    const source = typeof tile === 'string' ? parseAssetSource(tile) : null;
    // The direct parent must be the tiles folder, so files in its subfolders stay too. With
    // `force`, a tile that is already gone is no error.
    if (source && 'path' in source && dirname(source.path) === folder) await rm(source.path, { force: true });
  }
}
