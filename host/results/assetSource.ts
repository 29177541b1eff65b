import { readFile } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { hasHttpScheme, parseWebAddress } from '../../contracts/values/addresses';
import { isLocalPreviewAsset } from '../../contracts/values/localReferences';
import type { HostContext } from '../bridge/HostContext';
import { PublicAssetError } from '../cloud/PublicAssetError';
import { downloadInTurn } from './downloadInTurn';

export const localPreviewProtocol = 'orvx-local';
const previewStart = `${localPreviewProtocol}://preview/`;

/** The address under which pages show a file of this computer. */
export const localPreviewUrl = (path: string): string =>
  previewStart + Buffer.from(path).toString('base64url');

export function localPreviewPath(address: string): string {
  const { hostname, pathname } = new URL(address);
  const encoded = pathname.replace(/^\/+/, '') || (hostname === 'preview' ? '' : hostname);
  const path = Buffer.from(encoded, 'base64url').toString();
  if (!isAbsolute(path)) throw new Error('invalid local preview path');
  return path;
}

/** A result's location: a local file or a web address. */
export type AssetSource = { path: string } | { url: string };

export function parseAssetSource(asset: string): AssetSource | null {
  if (isLocalPreviewAsset(asset)) return { path: localAssetPath(asset) };
  return hasHttpScheme(asset) ? { url: asset } : null;
}

function localAssetPath(asset: string): string {
  if (asset.startsWith(`${localPreviewProtocol}:`)) return localPreviewPath(asset);
  return /^file:/i.test(asset) ? fileURLToPath(asset) : asset;
}

/** The local path of an asset; empty for a web address. */
export function mediaContextLocalPath(asset: string): string {
  const source = parseAssetSource(asset);
  if (!source) throw new Error('图片地址格式不受支持');
  return 'path' in source ? source.path : '';
}

export interface FetchedAsset {
  bytes: Uint8Array;
  /** Empty for local files. */
  contentType: string;
}

/** Another try would be refused the same way. */
const finalCodes = ['address_not_public', 'asset_too_large', 'invalid_url'];

/** Reads a whole result from a file, or from the web under the same rules as saving. */
export async function fetchAssetBuffer(
  host: Pick<HostContext, 'cloud'>,
  asset: string,
  attempts = 3,
): Promise<FetchedAsset> {
  const source = parseAssetSource(asset);
  if (source && 'path' in source) return { bytes: await readFile(source.path), contentType: '' };
  if (!parseWebAddress(new URL(asset).href)) throw new Error('invalid asset url');

  for (let attempt = 1; ; attempt++) {
    try {
      return await downloadInTurn(host, (options) =>
        host.cloud.fetchPublicHttpAsset(asset, { ...options, attempts: 1 }),
      );
    } catch (error) {
      if (!(error instanceof PublicAssetError) || finalCodes.includes(error.code)) throw error;
      if (attempt >= attempts) throw error.status ? new Error(`download failed ${error.status}`) : error;
      await wait(500 * attempt);
    }
  }
}
