/*
 * Fetches a result whole, writes it under a fresh name into the cache's source folder and returns
 * its path with the address for pages. The folder is then limited in the background.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import { uniqueStamp } from '../../contracts/values/stamps';
import type { HostContext } from '../bridge/HostContext';
import { extensionFromAsset } from '../files/fileSignatures';
import { defaultCacheRoot } from '../files/installFolders';
import { limitFolderSoon } from '../files/limitFolder';
import { writeWhole } from '../files/writeWhole';
import { type FetchedAsset, fetchAssetBuffer, localPreviewUrl } from './assetSource';

const mostAssets = 200;

/** Keeps a copy of one result on this computer, for pages to show. */
export async function cacheGeneratedAsset(
  host: Pick<HostContext, 'cloud' | 'packaged' | 'userData'>,
  asset: string,
  baseName = 'source_result',
): Promise<{ path: string; previewUrl: string }> {
  // Comes first, so a failed download leaves neither a folder nor a file.
  const fetched = await fetchAssetBuffer(host, asset);
  const folder = join(defaultCacheRoot(host), 'source');
  const path = join(
    folder,
    `${safeFilePart(baseName)}_${uniqueStamp()}_01.${cachedExtension(asset, fetched)}`,
  );
  await mkdir(folder, { recursive: true });
  await writeWhole(path, fetched.bytes);
  // Not awaited, and called after the write, so that the new file is already in the folder.
  limitFolderSoon(folder, mostAssets);
  return { path, previewUrl: localPreviewUrl(path) };
}

/** An unknown type is most likely a picture. */
export function cachedExtension(asset: string, { contentType, bytes }: FetchedAsset): string {
  const extension = extensionFromAsset(asset, contentType, bytes);
  // For example, bytes of no known kind from an address without an ending are stored as .png.
  return extension === 'bin' ? 'png' : extension;
}
