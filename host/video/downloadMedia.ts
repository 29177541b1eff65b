import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import type { HostContext } from '../bridge/HostContext';
import { maskedMessage } from '../cloud/maskedMessage';
import { PublicAssetError } from '../cloud/PublicAssetError';
import type { PublicAssetOptions } from '../cloud/publicHttpAsset';
import { errorCode } from '../files/errorCode';
import { plainContentType, readSignature } from '../files/fileSignatures';
import { isTruncated } from '../files/isTruncated';
import { replaceFile } from '../files/replaceFile';
import { shortenName } from '../files/shortenName';
import { publishFile, unfinished } from '../results/publishFile';
import { makeTemporaryFolder } from '../results/temporaryFolders';

export interface MediaDownload extends Partial<PublicAssetOptions> {
  url: string;
  /** Gives the file's extension from its first bytes and declared type, or throws to refuse the file. */
  identify(start: Uint8Array, contentType: string): string;
}

/** The same size as the largest video that a tool takes. */
const defaultLimits = { maxBytes: 5 * 1024 ** 3, timeoutMs: 3_600_000 };

async function download({ cloud }: HostContext, { url, identify, ...options }: MediaDownload, path: string) {
  const { contentType } = await cloud.downloadPublicHttpAssetToFile(url, path, {
    ...defaultLimits,
    accepts: async (content) => !(await isTruncated(content)),
    ...options,
  });
  return identify(await readSignature(path, 4096), plainContentType(contentType));
}

/** Replaces the file at `path`, but only once the download is complete and accepted. */
export function downloadOver(host: HostContext, media: MediaDownload, path: string): Promise<void> {
  return replaceFile(path, async (temporary) => {
    await download(host, media, temporary);
  });
}

/** Saves under the first free name in the folder, and resolves to the path. `suffix` survives a long `name`. */
export async function downloadInto(
  host: HostContext,
  media: MediaDownload,
  { folder, name, suffix = '' }: { folder: string; name: string; suffix?: string },
): Promise<string> {
  await mkdir(folder, { recursive: true });
  const temporary = await makeTemporaryFolder(host, folder);
  try {
    const partial = join(temporary.path, `download${unfinished}`);
    const extension = await download(host, media, partial);
    const stem = shortenName(safeFilePart(name), `${suffix}_9999.${extension}`) + suffix;
    return await publishFile(partial, stem, extension);
  } finally {
    await temporary.remove();
  }
}

/** A Chinese text for the page. The file system's own messages are English and name paths. */
export function downloadFailureText(error: unknown): string {
  const code = errorCode(error);
  return maskedMessage(code ? new PublicAssetError(code) : error, '下载失败，请稍后重试');
}
