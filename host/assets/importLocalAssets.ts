/*
 * Brings picked files, byte buffers and public media into the library in two stages. The first
 * turns each source into a material with its hash and size; the second runs in the index's queue,
 * where a material either matches a record of equal content or is stored and appended. A source
 * that fails adds a message to a shared error list, so the others still go through. The index is
 * written once, after the last material, and the result holds the records in the form pages use.
 */
import { mkdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  LocalAssetImportRequest,
  LocalAssetImportResult,
  LocalAssetRecord,
} from '../../contracts/bridge/assetChannels';
import { isNonBlankText } from '../../contracts/values/fieldText';
import type { HostContext } from '../bridge/HostContext';
import { replaceFile } from '../files/replaceFile';
import { shortenName } from '../files/shortenName';
import {
  countUse,
  idForContent,
  localAssetRoot,
  localAssetToRenderer,
  withLocalAssetIndex,
} from './localAssetIndex';
import { kindFromAssetType, localAssetTypeFolders } from './localAssetTypes';
import { type Material, materialOfBytes, materialOfFile } from './materials';
import { readCanvasPublicMedia } from './readPublicMedia';

type Host = Pick<HostContext, 'cloud' | 'desktop' | 'mainWindow' | 'userData'>;

/** Copies files into the library. Equal content is stored once, whatever its name. */
export async function importLocalAssets(
  host: Host,
  request: LocalAssetImportRequest = {},
): Promise<LocalAssetImportResult> {
  const root = localAssetRoot(host);
  const { files, urls } = request;
  // Rejects the whole request, while `paths` or `files` of another type than a list are just
  // passed over.
  if (urls !== undefined && !Array.isArray(urls)) throw new Error('公开媒体列表格式不正确');
  let paths = Array.isArray(request.paths) ? request.paths.filter(isNonBlankText) : [];
  // An empty `files` or `urls` list still counts as given: `{ files: [] }` opens no dialog and
  // ends with `ok: false` and `canceled: false`. An empty `paths` alone does ask.
  if (paths.length === 0 && !Array.isArray(files) && !urls) {
    paths = await chooseFiles(host);
    if (paths.length === 0) return { ok: false, canceled: true, items: [], errors: [], root };
  }

  // Read and download first, so that the index isn't locked meanwhile.
  const materials: Material[] = [];
  const errors: string[] = [];
  // Takes a function rather than a material, so that a synchronous throw of `materialOfBytes` is
  // caught here too.
  const add = async (material: () => Promise<Material> | Material, failure = '导入失败') => {
    try {
      materials.push(await material());
    } catch (error) {
      errors.push((error instanceof Error && error.message) || failure);
    }
  };
  // One at a time, so the items come out in the order paths, files, media.
  for (const path of paths) await add(() => materialOfFile(path, request));
  for (const file of Array.isArray(files) ? files : []) await add(() => materialOfBytes(file, request));
  for (const media of urls ?? []) {
    const type = media?.kind === 'video' ? 'video_reference' : 'image_reference';
    // The media's own kind decides the type; a type in the request is not used for it.
    const options = { type, source: request.source || 'generated' };
    const failure = '公开媒体导入失败';
    await add(async () => materialOfBytes(await readCanvasPublicMedia(host, media), options), failure);
  }

  return withLocalAssetIndex(host, async (index, write) => {
    const items: LocalAssetRecord[] = [];
    for (const material of materials) {
      try {
        items.push(await keepMaterial(root, index, material, request));
      } catch (error) {
        errors.push((error instanceof Error && error.message) || '导入失败');
      }
    }
    // A failure here isn't gathered in `errors` but rejects the import, and the changed list is
    // then dropped from the cache.
    await write();
    return { ok: items.length > 0, canceled: false, items: items.map(localAssetToRenderer), errors, root };
  });
}

const localAssetThumbnailRoot = (root: string): string => join(root, '缩略图');

const chooseFiles = ({ desktop, mainWindow }: Host): Promise<string[]> =>
  desktop.dialogs.open({
    title: '导入到资产库',
    kind: 'files',
    filters: [{ name: '素材文件', extensions: importedExtensions }],
    owner: desktop.windows.focused() ?? mainWindow(),
  });

const importedExtensions = [
  ...['jpg', 'jpeg', 'png', 'webp', 'gif', 'mp4', 'mov', 'webm'],
  ...['mp3', 'wav', 'm4a', 'txt', 'md', 'doc', 'docx', 'pdf'],
];

async function keepMaterial(
  root: string,
  index: LocalAssetRecord[],
  material: Material,
  { tags, metadata }: LocalAssetImportRequest,
): Promise<LocalAssetRecord> {
  const { content, displayName, extension, ...known } = material;
  // Also finds records pushed earlier in the same import: two equal new files give one record,
  // listed twice in the result, with a use count of 2.
  const before = index.find(({ hash, size }) => hash === known.hash && size === known.size);
  if (before) {
    if (!(await isStored(before))) {
      // The record's type, not the requested one, picks the folder, so that the restored copy lies
      // where its type belongs.
      Object.assign(before, await store(root, { ...material, type: before.type }));
    }
    countUse(before);
    return before;
  }
  const now = new Date().toISOString();
  const asset: LocalAssetRecord = {
    id: await idForContent(root, known.hash),
    type: known.type,
    kind: kindFromAssetType(known.type),
    name: displayName,
    originalFileName: known.originalFileName,
    ...(await store(root, material)),
    mimeType: known.mimeType,
    size: known.size,
    lastModified: known.lastModified,
    hash: known.hash,
    tags: cleanTags(tags),
    source: known.source,
    createdAt: now,
    updatedAt: now,
    lastUsedAt: now,
    favorite: false,
    usageCount: 1,
    metadata: metadata ?? {},
  };
  // Reserved for thumbnails; for now an image is its own.
  await mkdir(localAssetThumbnailRoot(root), { recursive: true });
  // Comes after the copy has been stored, so a failed copy leaves no record.
  index.push(asset);
  return asset;
}

/** The copy may have been deleted or cut short outside the client. */
const isStored = async ({ filePath, size }: LocalAssetRecord): Promise<boolean> =>
  (await stat(filePath).catch(() => null))?.size === size;

async function store(
  root: string,
  { type, displayName, hash, extension, content }: Material,
): Promise<Pick<LocalAssetRecord, 'filePath' | 'thumbnailPath'>> {
  // Part of the hash keeps different files of the same name apart. It is added after the name is
  // shortened, so it stays whole.
  const ending = `_${hash.slice(0, 12)}.${extension}`;
  const folder = join(root, localAssetTypeFolders[type] ?? '');
  const filePath = join(folder, shortenName(displayName, ending, folder) + ending);
  await replaceFile(filePath, content);
  return { filePath, thumbnailPath: kindFromAssetType(type) === 'image' ? filePath : '' };
}

/**
 * Trims the tags and drops blank ones: `[' a ', '', null]` gives `['a']`. Anything but a list
 * gives no tags.
 */
export const cleanTags = (tags: unknown): string[] =>
  (Array.isArray(tags) ? tags : []).map((tag) => String(tag ?? '').trim()).filter(Boolean);
