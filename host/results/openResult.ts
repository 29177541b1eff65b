/*
 * Turns one result into a pending write: the source is recognised first, and the caller later
 * hands `writeInto` a file to fill. The forms are tried in order, from base64 data URL to local
 * path to web address. The first two refuse empty content before a write begins, while a web
 * address transfers nothing until `writeInto` runs.
 */
import { stat, writeFile } from 'node:fs/promises';
import type { HostContext } from '../bridge/HostContext';
import { copyContent } from '../files/copyContent';
import { codedError } from '../files/errorCode';
import { extensionFromAsset, readSignature } from '../files/fileSignatures';
import { parseAssetSource } from './assetSource';
import { downloadInTurn } from './downloadInTurn';
import type { SaveStage } from './saveFailure';

export interface OpenResult {
  /** The stage to report when writing fails. */
  stage: SaveStage;
  /** Answers the extension that the file should have. */
  writeInto(file: string): Promise<string>;
}

/** Opens a result given as a data URL, a local file or a web address. No download begins after the deadline. */
export async function openResult(
  host: Pick<HostContext, 'cloud'>,
  asset: string,
  deadline: number,
): Promise<OpenResult> {
  // For `data:image/png;base64,AAAA`, `start` reaches through the comma and `type` is `image/png`.
  // A data URL without `;base64` doesn't match and is left to `parseAssetSource`.
  const [start, type] = /^data:([^;,]*)[^,]*;base64,/i.exec(asset) ?? [];
  if (start !== undefined) {
    const bytes = Buffer.from(asset.slice(start.length), 'base64');
    if (bytes.length === 0) throw new Error('The result is empty');
    return {
      stage: 'write',
      async writeInto(file) {
        await writeFile(file, bytes);
        return extensionFromAsset('', type, bytes);
      },
    };
  }

  const source = parseAssetSource(asset);
  if (!source) throw codedError('unsupported_asset', '格式不支持');
  if ('path' in source) {
    const { path } = source;
    if ((await stat(path)).size === 0) throw new Error('The result is empty');
    const named = extensionFromAsset(path);
    // The file's first bytes are read only when its name yields no better extension than `bin`.
    const extension = named === 'bin' ? extensionFromAsset(path, '', await readSignature(path)) : named;
    return {
      stage: 'write',
      async writeInto(file) {
        await copyContent(path, file);
        return extension;
      },
    };
  }

  if (Date.now() >= deadline) throw codedError('download_timeout', '下载超时');
  return {
    stage: 'download',
    async writeInto(file) {
      const reply = await downloadInTurn(host, (options) =>
        host.cloud.downloadPublicHttpAssetToFile(source.url, file, options),
      );
      return extensionFromAsset(source.url, reply.contentType, reply.bytes);
    },
  };
}
