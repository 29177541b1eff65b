import { channel } from './channel';

export type LocalAssetKind = 'image' | 'video' | 'audio' | 'document' | 'package';

/** One entry of the local asset library's index. */
export interface LocalAssetRecord {
  id: string;
  type: string;
  kind: LocalAssetKind;
  name: string;
  originalFileName: string;
  filePath: string;
  thumbnailPath: string;
  mimeType: string;
  size: number;
  /** Of the file that was imported; absent when it has none, as a download. */
  lastModified?: number;
  hash: string;
  tags: string[];
  source: string;
  createdAt: string;
  updatedAt: string;
  lastUsedAt: string;
  favorite: boolean;
  usageCount: number;
  metadata: Record<string, unknown>;
}

/** A library entry as pages receive it. */
export interface LocalAssetPageRecord extends LocalAssetRecord {
  previewUrl: string;
  thumbnailUrl: string;
}

export interface LocalAssetFilter {
  query?: string;
  types?: string[];
  kind?: string;
  favoriteOnly?: boolean;
  /** Like `query`, for the library's own search boxes: it looks in the task id instead of the type. */
  search?: string;
  /** Like `query`, in the names and tags alone. */
  named?: string;
  ids?: string[];
  source?: string;
  /** Types and endings, as a file chooser takes them. */
  accept?: string;
  /** The most items to return; all of them when absent. */
  limit?: number;
  offset?: number;
}

export interface LocalAssetImportRequest {
  paths?: string[];
  files?: { name?: string; bytes: Uint8Array; mimeType?: string; type?: string; lastModified?: number }[];
  urls?: { url: string; kind: 'image' | 'video'; name?: string }[];
  type?: string;
  tags?: string[];
  source?: string;
  metadata?: Record<string, unknown>;
}

export interface LocalAssetImportResult {
  ok: boolean;
  canceled: boolean;
  items: LocalAssetPageRecord[];
  errors: string[];
  root: string;
}

export interface LocalAssetChanges {
  id: string;
  name?: string;
  type?: string;
  tags?: string[];
  favorite?: boolean;
  metadata?: Record<string, unknown>;
}

export interface MediaFileResult {
  ok: boolean;
  id?: string;
  name: string;
  mimeType: string;
  bytes: Uint8Array;
  error?: string;
}

export interface PublicMediaRequest {
  url: string;
  kind: 'image' | 'video';
  name?: string;
}

export const assetChannels = {
  localAssetsRoot: channel<() => string>('local-assets-root'),
  listLocalAssets:
    channel<
      (filter?: LocalAssetFilter) => {
        /** False when the library can't be read. */
        ok: boolean;
        items: LocalAssetPageRecord[];
        /** How many assets pass the filter, whatever its `limit`. */
        total: number;
        root: string;
        /** Why it can't be read, or which assets it lacks. */
        error?: string;
      }
    >('local-assets-list'),
  importLocalAssets:
    channel<(request?: LocalAssetImportRequest) => LocalAssetImportResult>('local-assets-import'),
  updateLocalAsset:
    channel<(changes: LocalAssetChanges) => { ok: boolean; item?: LocalAssetPageRecord; error?: string }>(
      'local-assets-update',
    ),
  deleteLocalAsset:
    channel<(id: string) => { ok: boolean; deleted?: unknown; error?: string }>('local-assets-delete'),
  readLocalAssetFile: channel<(id: string) => MediaFileResult>('local-assets-read-file'),
  readPublicMediaFile: channel<(request: PublicMediaRequest) => MediaFileResult>('read-public-media-file'),
  /** For a result that was saved on this computer, by the address under which pages show it. */
  readSavedMediaFile: channel<(request: PublicMediaRequest) => MediaFileResult>('read-saved-media-file'),
};
