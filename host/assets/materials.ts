/*
 * Turns a path or a byte buffer into a material that the import can compare and store. Both ways
 * take the SHA-256 hash and the size, by which equal content is found, and settle the extension,
 * MIME type and library type. Bytes are carried along, while a file on disk is read for its hash
 * and copied only when the material is stored.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, extname, resolve } from 'node:path';
import type { LocalAssetImportRequest } from '../../contracts/bridge/assetChannels';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import { copyContent } from '../files/copyContent';
import { extensionFromAsset } from '../files/fileSignatures';
import type { replaceFile } from '../files/replaceFile';
import { mimeTypeFromExtension, normalizeLocalAssetType, typeFromExtension } from './localAssetTypes';

/** A file to import, identified by its content hash. */
export interface Material {
  hash: string;
  size: number;
  lastModified?: number;
  displayName: string;
  originalFileName: string;
  extension: string;
  mimeType: string;
  type: string;
  source: string;
  /**
   * The bytes themselves, or a function that fills the temporary file whose path it is given.
   */
  content: Parameters<typeof replaceFile>[1];
}

type ImportOptions = Pick<LocalAssetImportRequest, 'type' | 'source'>;

export async function materialOfFile(given: string, { type, source }: ImportOptions): Promise<Material> {
  const path = resolve(given);
  const file = await stat(path);
  if (!file.isFile()) throw new Error('只能导入文件');
  // A file named `photo` gets `bin`, and with it the generic MIME type and, unless the request
  // names a known type, `image_reference`.
  const extension = extname(path).slice(1).toLowerCase() || 'bin';
  return {
    hash: await hashFile(path),
    size: file.size,
    // As browsers give it.
    lastModified: Math.floor(file.mtimeMs),
    displayName: safeFilePart(basename(path, extname(path))),
    originalFileName: basename(path),
    extension,
    mimeType: mimeTypeFromExtension(extension),
    type: normalizeLocalAssetType(type, typeFromExtension(extension)),
    source: source || 'imported',
    // Doesn't run when the library already holds the content.
    content: (temporary) => copyContent(path, temporary),
  };
}

async function hashFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  // Read in pieces of 1 MiB, so a long video is never in memory as a whole.
  for await (const chunk of createReadStream(path, { highWaterMark: 1 << 20 })) hash.update(chunk);
  return hash.digest('hex');
}

interface ByteItem {
  name?: string;
  bytes: Uint8Array;
  mimeType?: string;
  lastModified?: number;
  /** The media type, under the name that picked files give it. */
  type?: string;
}

export function materialOfBytes(item: ByteItem, { type, source }: ImportOptions): Material {
  const { bytes } = item;
  if (!(bytes instanceof Uint8Array) || bytes.length === 0) throw new Error('素材文件为空');
  const name = basename(String(item.name || 'asset'));
  const declared = item.mimeType || item.type || '';
  const named = extname(name).slice(1);
  // An extension in the name wins over the declared type and the bytes: `x.jpg` with PNG bytes
  // stays `jpg`.
  const extension = named ? safeFilePart(named).toLowerCase() : extensionFromAsset(name, declared, bytes);
  const displayName = safeFilePart(basename(name, extname(name)));
  return {
    hash: createHash('sha256').update(bytes).digest('hex'),
    size: bytes.length,
    lastModified: item.lastModified,
    displayName,
    originalFileName: `${displayName}.${extension}`,
    extension,
    mimeType: declared || mimeTypeFromExtension(extension),
    type: normalizeLocalAssetType(type, typeFromExtension(extension)),
    source: source || 'imported',
    content: bytes,
  };
}
