/*
 * Obtains the bytes of one picture or video, from a public address or from a saved local result,
 * and returns them with a name and MIME type derived from the content. Both entry points check the
 * request first, apply the same size limit and end in `verifiedMedia`. There the signature decides
 * the extension, the requested kind must agree with it, and a specific declared type may not
 * contradict it.
 */
import { readFile, stat } from 'node:fs/promises';
import type { PublicMediaRequest } from '../../contracts/bridge/assetChannels';
import { fileBaseName, safeFilePart } from '../../contracts/values/safeFilePart';
import type { HostContext } from '../bridge/HostContext';
import { detectImageExtension, detectVideoExtension, plainContentType } from '../files/fileSignatures';
import { type FetchedAsset, localPreviewPath } from '../results/assetSource';

export const canvasPublicMediaMaxBytes = 100 * 1024 * 1024;
const downloadTimeMs = 30_000;

export interface PublicMedia {
  name: string;
  mimeType: string;
  bytes: Uint8Array;
}

const mimeTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
  tif: 'image/tiff',
  avif: 'image/avif',
  heic: 'image/heic',
  mp4: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
};

/** Other names under which servers declare the same types. */
const otherNames: Record<string, string> = {
  'image/jpg': 'image/jpeg',
  'image/x-ms-bmp': 'image/bmp',
  'image/heif': 'image/heic',
  'video/x-m4v': 'video/mp4',
};

function checkRequest({ url, kind }: PublicMediaRequest): void {
  if (typeof url !== 'string' || !url || (kind !== 'image' && kind !== 'video')) {
    throw new Error('缺少有效的公开媒体地址或类型');
  }
}

/** Downloads a picture or video and verifies its type by its signature. */
export async function readCanvasPublicMedia(
  { cloud }: Pick<HostContext, 'cloud'>,
  media: PublicMediaRequest,
): Promise<PublicMedia> {
  // A null request becomes an empty object, so it fails with the request error and not with a
  // TypeError while being destructured.
  checkRequest(media ?? {});
  const downloaded = await cloud.fetchPublicHttpAsset(media.url, {
    attempts: 1,
    maxBytes: canvasPublicMediaMaxBytes,
    timeoutMs: downloadTimeMs,
    isIdleTimeout: true,
    maxRedirects: 5,
  });
  return verifiedMedia(media, downloaded);
}

/** Reads a saved result. Any other file is refused by its signature. */
export async function readSavedMedia(media: PublicMediaRequest): Promise<PublicMedia> {
  checkRequest(media ?? {});
  const path = localPreviewPath(media.url);
  // The size is taken before reading, so that an oversized file is refused without being loaded
  // into memory. A file of exactly the limit still passes.
  const { size } = await stat(path);
  if (size > canvasPublicMediaMaxBytes) throw new Error('媒体超过 100 MiB 导入上限');
  return verifiedMedia(media, { bytes: await readFile(path), contentType: '' });
}

function verifiedMedia(
  { kind, name }: PublicMediaRequest,
  { bytes, contentType }: FetchedAsset,
): PublicMedia {
  const picture = detectImageExtension(bytes);
  const extension = picture || detectVideoExtension(bytes);
  // The kind must match the detector that recognised the file. A PNG requested as 'video' gives
  // true !== false and is refused, as is a file that neither detector knows.
  if (!extension || (picture !== '') !== (kind === 'image')) throw new Error('媒体文件签名与所选类型不匹配');
  const mimeType = mimeTypes[extension] ?? '';
  const declared = plainContentType(contentType);
  const isDeclared = declared !== '' && declared !== 'application/octet-stream';
  // Aliases are mapped before the comparison, so a JPEG declared as 'image/jpg' passes. A missing
  // or generic binary type says nothing about the content and skips this check.
  if (isDeclared && (otherNames[declared] ?? declared) !== mimeType) {
    throw new Error('媒体响应类型与文件签名不匹配');
  }
  return { name: `${safeFilePart(fileBaseName(String(name || '画布素材')))}.${extension}`, mimeType, bytes };
}
