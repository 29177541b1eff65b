/*
 * Declares the calls that cache, cut and save generated pictures, choose folders and write product
 * packages, with the records they exchange. For a package, the `outputDir` that the prepare call
 * returns is the one the write call asks for. The picture calls can report a failure inside their
 * reply, but the package calls can reply only with `ok: true`, so their failures have to arrive as
 * a rejected promise.
 */
import { channel } from './channel';

export interface SaveGeneratedImagesRequest {
  images: string[];
  outputDir?: string;
  baseName?: string;
  subDirs?: string[];
  imageNumbers?: number[];
  imageBaseNames?: string[];
  /** One for each image. A key that was saved into this folder before gives that file again, also after a restart. */
  resultKeys?: string[];
  /** Writes new files even so, and notes them under their keys. */
  saveAgain?: boolean;
}

/**
 * `error` is present in every entry, saved or not, so test `ok` to tell them apart; `errorCode`
 * and `stage` may be missing even after a failure.
 */
export interface SavedImageResult {
  index: number;
  ok: boolean;
  path: string;
  error: string;
  errorCode?: string;
  stage?: 'directory' | 'read' | 'download' | 'write';
}

/**
 * The batch has no `ok` of its own: a partly saved one shows only in its entries, lists and
 * counts.
 */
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

/**
 * One record rather than a union, so a true `ok` doesn't prove to the compiler that the sizes, the
 * grid or the timings are there; check them separately.
 */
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

export interface ProductPackageFile {
  relativePath: string;
  /**
   * Text only: the type has no place for bytes, unlike the asset import.
   */
  content: string;
}

/**
 * A key is what pages call and its text is what travels: `canSaveInto` gives pages a
 * `Promise<boolean>` and crosses as `can-save-into`. Renaming a key therefore breaks its callers
 * in pages, while a text must differ from those in all the other tables.
 */
export const resultChannels = {
  openPath: channel<(path: string) => void>('open-path'),
  showMediaContextMenu:
    channel<(request: { asset: string; suggestedName?: string }) => void>('show-media-context-menu'),
  getDefaultOutputRoot: channel<() => string>('default-output-root'),
  getDefaultCacheRoot: channel<() => string>('default-cache-root'),
  selectDirectory: channel<(currentPath?: string) => string>('select-directory'),
  /** Creates the folder if there is none. */
  canSaveInto: channel<(folder: string) => boolean>('can-save-into'),
  fileUrls: channel<(paths: string[]) => string[]>('file-url-list'),
  localPreviewExists: channel<(asset: string, confirmMissing?: boolean) => boolean>('local-preview-exists'),
  cacheGeneratedAsset:
    channel<(request: { url: string; baseName?: string }) => CachedAssetResult>('cache-generated-asset'),
  sliceGeneratedImage:
    channel<(request: SliceGeneratedImageRequest) => SliceGeneratedImageResult>('slice-generated-image'),
  /** The tiles of a cut collage, once they are saved. */
  removeTiles: channel<(tiles: string[]) => void>('remove-tiles'),
  saveGeneratedImages:
    channel<(request: SaveGeneratedImagesRequest) => SaveGeneratedImagesResult>('save-generated-images'),
  productPackagePrepareDirectory: channel<
    (request: { parentDir?: string; folderName?: string }) => { ok: true; outputDir: string }
  >('product-package-prepare-directory'),
  productPackageWriteFiles: channel<
    (request: { outputDir: string; files: ProductPackageFile[] }) => { ok: true; written: string[] }
  >('product-package-write-files'),
};
