/**
 * What travels between page and host. Everything here is copied on the way: plain records, lists, texts,
 * numbers and bytes. The host reads what pages send with care, whatever these types promise.
 *
 * Bytes are a `Uint8Array` here. Pages may hand over a `Blob` in their place (see `PageBridge`).
 */

export interface ApiRequestPayload {
  url: string;
  /** GET when absent. */
  method?: string;
  headers?: Record<string, string>;
  /** Text, or bytes when `binary` is set. */
  body?: string | Uint8Array;
  binary?: boolean;
  /** Milliseconds; 0 or less means no limit, absent means the default of the path. */
  timeoutMs?: number;
}

export interface BridgeHttpResult {
  ok: boolean;
  /** 0 when no HTTP answer came, 408 when the host's time limit ran out. */
  status: number;
  statusText: string;
  body: string;
}

export interface AgentStreamStartRequest {
  streamId: string;
  url: string;
  headers: Record<string, string>;
  body?: string;
}

export interface AgentStreamStartResult {
  ok: boolean;
  status: number;
  contentType: string;
  error?: string;
}

export interface AgentStreamBridgeEvent {
  streamId: string;
  type: string;
  data?: Uint8Array;
  error?: string;
}

export interface DownloadBinaryResult {
  ok: boolean;
  status: number;
  statusText: string;
  contentType: string;
  bytes: Uint8Array;
}

export interface UpdatePackageRequest {
  url: string;
  sha256: string;
  size?: number;
  fileName?: string;
}

export interface UpdatePackageResult {
  ok: boolean;
  status: number;
  path: string;
  expectedSha256: string;
  actualSha256: string;
  size: number;
  message: string;
  reason?: 'invalid-sha256' | 'invalid-url' | 'download-error' | 'size-mismatch' | 'sha256-mismatch';
}

export interface SaveGeneratedImagesRequest {
  images: string[];
  outputDir?: string;
  baseName?: string;
  subDirs?: string[];
  imageNumbers?: number[];
  imageBaseNames?: string[];
}

export interface SavedImageResult {
  index: number;
  ok: boolean;
  path: string;
  error: string;
  errorCode?: string;
  stage?: 'directory' | 'read' | 'download' | 'write';
}

export interface SaveGeneratedImagesResult {
  savedPaths: string[];
  results: SavedImageResult[];
  failures: string[];
  savedCount: number;
  expectedCount: number;
}

export interface SliceGeneratedImageRequest {
  url: string;
  rows?: number;
  cols?: number;
  displayOutputCount?: number;
  tileRatio?: string;
  outputFormat?: string;
  jpegQuality?: number;
  cacheSource?: boolean;
  baseName?: string;
}

export interface PixelSize {
  width: number;
  height: number;
}

export interface SliceGeneratedImageResult {
  ok: boolean;
  sourceSize?: PixelSize;
  grid?: { rows: number; cols: number };
  sliceSizes?: PixelSize[];
  sourcePath: string;
  sourcePreviewUrl: string;
  paths: string[];
  previewUrls: string[];
  timings?: {
    fetch_ms: number;
    decode_ms: number;
    write_ms: number;
    source_cache_ms: number;
    cache_source: boolean;
  };
  error?: string;
}

export interface CachedAssetResult {
  ok: boolean;
  path: string;
  previewUrl: string;
  error?: string;
}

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
}

export interface LocalAssetImportRequest {
  paths?: string[];
  files?: { name?: string; bytes: Uint8Array; mimeType?: string; type?: string }[];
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

export interface RememberedLogin {
  username: string;
  password: string;
}

/** A template as it stands in the account's file: pages give it its meaning. */
export type StoredTemplate = Record<string, unknown>;

export interface OutfitDiagnosticEvent {
  requestId?: string;
  model?: string;
  phase?: string;
  status?: string | number;
  code?: string;
}

export interface ProductPackageFile {
  relativePath: string;
  content: string;
}

/** Answer of a call that may be refused because of who asks. */
export type RefusableResult = { ok: true } | { ok: false; code: string };
