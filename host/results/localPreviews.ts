import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { isLocalPreviewAsset } from '../../contracts/values/localReferences';
import { scaledPreviewWidths } from '../../contracts/values/scaledPreviews';
import type { HostContext } from '../bridge/HostContext';
import { errorCode } from '../files/errorCode';
import { localPreviewPath, localPreviewUrl, parseAssetSource } from './assetSource';
import { scaledPreview } from './scaledPreview';

/** The addresses under which a page shows files of this computer. */
export const fileUrls = (paths: unknown): string[] =>
  Array.isArray(paths)
    ? paths.filter((path) => typeof path === 'string' && path.trim()).map(localPreviewUrl)
    : [];

/** What the shell shows under a preview address; null when there is nothing. */
export async function previewFile(
  host: Pick<HostContext, 'packaged' | 'userData'>,
  address: string,
): Promise<string | null> {
  try {
    const path = localPreviewPath(address);
    const width = Number(new URL(address).searchParams.get('w'));
    return scaledPreviewWidths.includes(width) ? await scaledPreview(host, path, width) : path;
  } catch {
    return null;
  }
}

/**
 * Whether a saved file can still be shown. With `confirmMissing` a "no" means that the file is gone for certain;
 * anything else that keeps it from being shown is a failure.
 */
export async function localPreviewExists(asset: unknown, confirmMissing?: unknown): Promise<boolean> {
  try {
    const file = await stat(savedFilePath(asset));
    if (!file.isFile() || file.size === 0) throw new Error('文件无法预览');
    return true;
  } catch (error) {
    const isMissing = ['ENOENT', 'ENOTDIR'].includes(errorCode(error));
    if (confirmMissing === true && !isMissing) throw error;
    return false;
  }
}

const longestAsset = 8_192;

function savedFilePath(asset: unknown): string {
  if (typeof asset === 'string' && asset.length <= longestAsset && !asset.includes('\0')) {
    const source = isLocalPreviewAsset(asset) ? parseAssetSource(asset) : { path: asset };
    if (source && 'path' in source && isAbsolute(source.path)) return source.path;
  }
  throw new Error('文件路径无效');
}
