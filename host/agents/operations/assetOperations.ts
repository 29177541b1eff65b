/*
 * Lets a run list, import, update, delete, read and upload assets of the local library. The index
 * gives records with absolute paths, and assetResult replaces each path by a grant id and a
 * relative path. Update, delete and read start from grantedAsset, which finds the record by its id
 * and checks its file against the run's grants before anything is changed or read.
 */
import type { LocalAssetRecord } from '../../../contracts/bridge/assetChannels';
import { importLocalAssets } from '../../assets/importLocalAssets';
import { localAssetRoot, readAssetListing, readLocalAssetIndex } from '../../assets/localAssetIndex';
import { deleteLocalAsset, updateLocalAsset } from '../../assets/localAssets';
import { isShownWhenOpened, localAssetTypeFolders } from '../../assets/localAssetTypes';
import { ExternalInputError } from '../ExternalLocalRun';
import { isSafeId } from '../safeId';
import { externalUploadKinds } from '../uploads/uploadFormats';
import { withUnlinkedFile } from '../uploads/withUnlinkedFile';
import { authorizeByFolder } from './authorizeByFolder';
import { flag, integer, list, object, oneOf } from './inputRules';
import { grantedFile, nameText, operation, publicUrl, search } from './LocalOperation';
import type { RunScope } from './RunScope';

/** As base64 this still fits into a completion. */
const MAX_READ_BYTES = 524_288;

const assetType = oneOf(Object.keys(localAssetTypeFolders));
const labels = { type: assetType, tags: list(20, nameText) };

/**
 * Copies chosen fields only, so the record's filePath and thumbnailPath stay behind. It rejects
 * whenever authorize does, which the list operation uses to leave an asset out.
 */
async function assetResult(asset: LocalAssetRecord, authorize: RunScope['authorize']) {
  const { id, name, type, kind, size, mimeType, tags = [], favorite } = asset;
  return {
    id,
    name,
    type,
    kind,
    size,
    mime_type: mimeType,
    tags,
    favorite: Boolean(favorite),
    ...(await authorize(asset.filePath)),
  };
}

/**
 * The path goes through authorize and then back through resolve, so the returned copy holds the
 * path that the store resolved, not the one noted in the index.
 */
async function grantedAsset(id: string, run: RunScope): Promise<LocalAssetRecord> {
  const asset = (await readLocalAssetIndex(run.host)).find((entry) => entry.id === id);
  if (!asset) throw new ExternalInputError();
  const { directory_id, relative_path } = await run.authorize(asset.filePath);
  return { ...asset, filePath: await run.resolve(directory_id, relative_path) };
}

export const assetOperations = {
  list: operation(
    object(
      {},
      {
        ...search,
        kind: oneOf(['image', 'video', 'audio', 'document', 'package', 'all']),
        types: list(14, assetType),
        favorite_only: flag,
      },
    ),
    async ({ query = '', kind = 'all', types, favorite_only, offset = 0, limit = 50 }, run) => {
      // Throws when the index can't be read, while the other reader takes it for an empty one.
      await readAssetListing(run.host);
      // A missing query becomes an empty text, which every name includes. A missing types list
      // turns that filter off, but an empty one matches nothing.
      const matching = (await readLocalAssetIndex(run.host)).filter(
        (asset) =>
          asset.name.toLowerCase().includes(query.toLowerCase()) &&
          (kind === 'all' || asset.kind === kind) &&
          (!types || types.includes(asset.type)) &&
          (!favorite_only || asset.favorite),
      );
      // Made anew for each listing, so the folder answers that it keeps don't outlive the call.
      const authorize = authorizeByFolder(run.authorize);
      const granted = [];
      for (const asset of matching) {
        // A refused asset is left out, but the login is checked again first. If it has changed,
        // assertCurrent throws and ends the listing; otherwise the remaining assets would all look
        // refused and the list would seem complete. When it doesn't throw, the result is undefined
        // and the next line skips it.
        const result = await assetResult(asset, authorize).catch(() => run.login.assertCurrent());
        if (result) granted.push(result);
      }
      // Pages are cut after the grants are applied, so the numbers count only what the run may
      // see. With 120 granted assets, offset 50 and limit 50 give a next_offset of 100; offset 100
      // gives the last 20 and null.
      const end = offset + limit;
      return {
        items: granted.slice(offset, end),
        total: granted.length,
        next_offset: end < granted.length ? end : null,
      };
    },
  ),

  import: operation(
    object(
      {},
      {
        ...labels,
        files: list(20, object(grantedFile, {})),
        urls: list(20, object({ url: publicUrl, kind: oneOf(['image', 'video']) }, { name: nameText })),
      },
    ),
    async ({ files = [], urls = [], ...given }, run) => {
      // The library's own folder has to be authorized before anything is imported into it.
      await run.authorize(localAssetRoot(run.host));
      // In the library, the user opens a file without seeing what it is.
      const areMaterials = files.every(({ relative_path }) => isShownWhenOpened(relative_path));
      // Both lists are optional and may be empty, so the input rule can't refuse an import of
      // nothing.
      if (files.length + urls.length === 0 || !areMaterials) throw new ExternalInputError();
      // All paths are resolved before the import starts, so one refused file stops the whole
      // import.
      const paths = await Promise.all(
        files.map((file) => run.resolve(file.directory_id, file.relative_path)),
      );
      const { ok, items, errors } = await importLocalAssets(run.host, {
        ...given,
        paths,
        urls,
        source: 'imported',
      });
      if (!ok) throw new Error('ASSET_IMPORT_FAILED');
      return {
        items: await Promise.all(items.map((item) => assetResult(item, run.authorize))),
        // The library's own messages may contain local paths.
        errors: errors.map(() => '部分素材未导入，请检查文件'),
      };
    },
  ),

  update: operation(
    object({ id: isSafeId }, { ...labels, name: nameText, favorite: flag }),
    async (changes, run) => {
      // Called for its checks alone: an unknown id or a refused file throws before the update.
      await grantedAsset(changes.id, run);
      const { item } = await updateLocalAsset(run.host, changes);
      return { item: await assetResult(item, run.authorize) };
    },
  ),

  delete: operation(object({ id: isSafeId }, {}), async ({ id }, run) => {
    const { thumbnailPath } = await grantedAsset(id, run);
    // The thumbnail has a path of its own, so it is authorized apart from the asset before the
    // deletion starts.
    if (thumbnailPath) await run.authorize(thumbnailPath);
    const { deleted } = await deleteLocalAsset(run.host, id);
    return { deleted };
  }),

  read: operation(
    object({ id: isSafeId }, { offset: integer(0, 1024 ** 3), max_bytes: integer(1, MAX_READ_BYTES) }),
    async ({ id, offset = 0, max_bytes = MAX_READ_BYTES }, run) => {
      const { name, mimeType, filePath } = await grantedAsset(id, run);
      return withUnlinkedFile(filePath, new ExternalInputError(), async ({ handle, size }) => {
        // Only the first bytesRead bytes are encoded, as a read near the end fills just part of
        // the buffer. For a file of 600,000 bytes, a full first read gives 524,288 bytes and eof
        // false; the next, at offset 524,288, gives 75,712 and eof true. An offset past the end
        // gives empty data and eof true.
        const { buffer, bytesRead } = await run.guarded(() =>
          handle.read(Buffer.alloc(max_bytes), 0, max_bytes, offset),
        );
        return {
          id,
          name,
          mime_type: mimeType,
          total_bytes: size,
          offset,
          data_base64: buffer.toString('base64', 0, bytesRead),
          eof: offset + bytesRead >= size,
        };
      });
    },
  ),

  upload: operation(object({ ...grantedFile, kind: oneOf(externalUploadKinds) }, {}), async (file, run) =>
    run.upload(await run.resolve(file.directory_id, file.relative_path), file.kind),
  ),
};
