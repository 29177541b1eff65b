import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import type { HostContext } from '../bridge/HostContext';
import { maskedMessage } from '../cloud/maskedMessage';
import { PublicAssetError } from '../cloud/PublicAssetError';
import type { PublicAssetOptions } from '../cloud/publicHttpAsset';
import { errorCode } from '../files/errorCode';
import { plainContentType, readSignature } from '../files/fileSignatures';
import { renameWithRetry } from '../files/renameWithRetry';
import { shortenName } from '../files/shortenName';
import { writeToDisk } from '../files/writeToDisk';
import { publishFile, unfinished } from '../results/publishFile';
import { makeTemporaryFolder } from '../results/temporaryFolders';

export interface MediaDownload extends Partial<PublicAssetOptions> {
  url: string;
  /** Gives the file's extension from its first bytes and declared type, or throws to refuse the file. */
  identify(start: Uint8Array, contentType: string): string;
}

/** The same size as the largest video that a tool takes. A slow one may take hours, a dead one minutes. */
const defaultLimits = { maxBytes: 5 * 1024 ** 3, timeoutMs: 180_000, isIdleTimeout: true };

async function download({ cloud }: HostContext, { url, identify, ...options }: MediaDownload, path: string) {
  const limits = { ...defaultLimits, ...options };
  const { contentType } = await cloud.downloadPublicHttpAssetToFile(url, path, limits).catch((error) => {
    // Says which kind of file was expected.
    if (errorCode(error) === 'content_wrong') identify(new Uint8Array(), '');
    throw error;
  });
  return identify(await readSignature(path, 4096), plainContentType(contentType));
}

/** Downloads into a temporary folder beside the target, which the next start removes if this process is killed. */
async function downloadBeside<Result>(
  host: HostContext,
  media: MediaDownload,
  folder: string,
  publish: (partial: string, extension: string) => Promise<Result>,
): Promise<Result> {
  const temporary = await makeTemporaryFolder(host, folder);
  try {
    const partial = join(temporary.path, `download${unfinished}`);
    return await publish(partial, await download(host, media, partial));
  } finally {
    await temporary.remove();
  }
}

/** Replaces the file at `path`, but only once the download is complete and accepted. */
export const downloadOver = (host: HostContext, media: MediaDownload, path: string): Promise<void> =>
  downloadBeside(host, media, dirname(path), async (partial) => {
    await writeToDisk(partial);
    await renameWithRetry(partial, path);
  });

/** Saves under the first free name in the folder, and resolves to the path. `suffix` survives a long `name`. */
export async function downloadInto(
  host: HostContext,
  media: MediaDownload,
  { folder, name, suffix = '' }: { folder: string; name: string; suffix?: string },
): Promise<string> {
  await mkdir(folder, { recursive: true });
  return downloadBeside(host, media, folder, (partial, extension) => {
    const stem = shortenName(safeFilePart(name), `${suffix}_9999.${extension}`, folder) + suffix;
    return publishFile(partial, stem, extension);
  });
}

/** A Chinese text for the page. The file system's own messages are English and name paths. */
export function downloadFailureText(error: unknown): string {
  const code = errorCode(error);
  return maskedMessage(code ? new PublicAssetError(code) : error, '下载失败，请稍后重试');
}
