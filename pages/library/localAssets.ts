import type {
  LocalAssetFilter,
  LocalAssetPageRecord,
  PublicMediaRequest,
} from '../../contracts/bridge/assetChannels';
import { UserRefusal } from '../../contracts/errors/customerMessage';
import { failureMessage } from '../../contracts/errors/failureMessage';
import { hasHttpScheme } from '../../contracts/values/addresses';
import { openExternalLink } from '../api/openExternalLink';

/** A material as pages know it: a copy in this computer's library, or a picture among the results of a task. */
export interface LocalAssetItem {
  id: string;
  type: string;
  name: string;
  originalFileName: string;
  kind: string;
  source: string;
  /** Where it can be shown from; empty when nowhere. */
  url: string;
  previewUrl: string;
  thumbnailUrl: string;
  /** Only copies in the library have one, and only they can be deleted there. */
  filePath?: string;
  mimeType: string;
  size: number;
  hash?: string;
  /** Of the file that was imported. */
  lastModified?: number;
  createdAt?: string;
  updatedAt?: string;
  taskId: string;
  tags: string[];
  favorite: boolean;
  usageCount: number;
  metadata: Record<string, unknown>;
}

export interface LocalAssetImport {
  ok: boolean;
  canceled: boolean;
  items: LocalAssetItem[];
  errors: string[];
  root: string;
}

type ImportRequest = NonNullable<Parameters<typeof orvanta.importLocalAssets>[0]>;

type LocalAssetList = Omit<Awaited<ReturnType<typeof orvanta.listLocalAssets>>, 'items'> & {
  items: LocalAssetItem[];
};

/** The library in the host's order: favourites first, then what was touched last. Empty when it can't be read. */
export async function loadLocalAssets(filter: LocalAssetFilter = {}): Promise<LocalAssetList> {
  if (!globalThis.orvanta) return { ok: true, items: [], total: 0, root: '' };
  const list = await orvanta.listLocalAssets(filter);
  return { ...list, items: list.items.map(normalizeLocalAsset) };
}

/** Without files or URLs the host opens a file chooser. Without a type, it is derived from each file's name. */
export async function importIntoAssetLibrary(request: ImportRequest = {}): Promise<LocalAssetImport> {
  if (!globalThis.orvanta) {
    const errors = ['当前运行环境不支持本地资产导入'];
    return { ok: false, canceled: false, items: [], errors, root: '' };
  }
  const result = await orvanta.importLocalAssets({ source: 'imported', ...request });
  return { ...result, items: result.items.map(normalizeLocalAsset) };
}

/** For use in a request, which the library counts. */
export async function readLocalAssetAsFile(item: LocalAssetItem): Promise<File> {
  if (!globalThis.orvanta) throw new UserRefusal('当前运行环境不支持读取本地资产');
  const { ok, bytes, error, name, mimeType } = await orvanta.readLocalAssetFile(item.id);
  if (!ok || bytes.length === 0) {
    const { text, reason } = failureMessage(error, '');
    // A batch can have a hundred pictures, so the message names the one that was deleted.
    throw new UserRefusal(`读取「${item.name}」失败${text && `：${text}`}`, { reason });
  }
  const type = mimeType || item.mimeType || 'application/octet-stream';
  return fileOf(bytes, name || item.originalFileName || item.name, type, item.lastModified);
}

/** Fetched by the host, since results are on other origins. */
export const readPublicMediaAsFile = (media: PublicMediaRequest): Promise<File> =>
  readMediaAsFile('readPublicMediaFile', media);

/** For a result saved on this computer. Never pass an address that the service has named. */
export const readSavedMediaAsFile = (media: PublicMediaRequest): Promise<File> =>
  readMediaAsFile('readSavedMediaFile', media);

async function readMediaAsFile(
  method: 'readPublicMediaFile' | 'readSavedMediaFile',
  media: PublicMediaRequest,
): Promise<File> {
  if (!globalThis.orvanta) throw new UserRefusal('当前运行环境不支持读取公开媒体');
  const { ok, bytes, error, name, mimeType } = await orvanta[method](media);
  if (!ok || bytes.length === 0) throw readFailure(error, '读取公开媒体失败');
  return fileOf(bytes, name || media.name, mimeType);
}

export async function removeLocalAsset(
  id: string,
): Promise<{ ok: boolean; deleted: boolean; error?: string }> {
  if (!globalThis.orvanta) return { ok: false, deleted: false, error: '当前运行环境不支持删除本地资产' };
  const { ok, deleted, error } = await orvanta.deleteLocalAsset(id);
  return { ok, deleted: deleted === true, error };
}

/** Shows a material with the system's own program, or in its browser. */
export async function openAsset({ filePath, url, previewUrl }: LocalAssetItem): Promise<void> {
  const address = url || previewUrl;
  if (filePath && globalThis.orvanta) await orvanta.openPath(filePath);
  else if (hasHttpScheme(address)) await openExternalLink(address);
  else if (address) window.open(address, '_blank', 'noopener,noreferrer');
}

/** Without a date, the file would get another one at each reading, and seem to be another file. */
const fileOf = (bytes: Uint8Array, name: string | undefined, type: string, lastModified = 0): File =>
  new File([new Uint8Array(bytes)], name || 'asset', { type, lastModified });

/** The host's text may be a system error, so it is converted to a user-facing message. */
const readFailure = (error: string | undefined, otherwise: string): Error =>
  error ? new Error(error) : new UserRefusal(otherwise);

function normalizeLocalAsset(record: LocalAssetPageRecord): LocalAssetItem {
  const { previewUrl, thumbnailUrl, metadata, originalFileName, name } = record;
  const url = previewUrl || thumbnailUrl || '';
  const { taskId } = metadata ?? {};
  return {
    ...record,
    originalFileName: originalFileName || name,
    url,
    previewUrl: url,
    thumbnailUrl: thumbnailUrl || url,
    mimeType: record.mimeType || 'application/octet-stream',
    size: Number(record.size) || 0,
    taskId: typeof taskId === 'string' ? taskId : '',
    tags: record.tags ?? [],
    favorite: Boolean(record.favorite),
    usageCount: Number(record.usageCount) || 0,
    metadata: metadata ?? {},
  };
}
