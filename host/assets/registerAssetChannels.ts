/*
 * Connects the page's asset channels to the functions that list, import, change, delete and read
 * local assets, and to the two media readers. The root folder is determined once at registration
 * and shared by the replies that name it. Errors from importing, updating, deleting and reading
 * come back as replies with `ok: false` and a message passed through `maskedMessage`, instead of
 * rejecting the page's call.
 */
import type { PublicMediaRequest } from '../../contracts/bridge/assetChannels';
import { channels } from '../../contracts/bridge/channels';
import type { HostContext } from '../bridge/HostContext';
import { maskedMessage } from '../cloud/maskedMessage';
import { importLocalAssets } from './importLocalAssets';
import {
  lacksEarlierAssets,
  localAssetRoot,
  localAssetToRenderer,
  readAssetListing,
} from './localAssetIndex';
import { deleteLocalAsset, readLocalAssetFile, updateLocalAsset } from './localAssets';
import { type PublicMedia, readCanvasPublicMedia, readSavedMedia } from './readPublicMedia';

export function registerAssetChannels(host: HostContext): void {
  const { handle, handleFrom } = host;
  const root = localAssetRoot(host);
  // Failed reads spread this object, so their replies have the same fields as successful ones,
  // with no bytes.
  const noFile = { ok: false, name: '', mimeType: '', bytes: new Uint8Array() };

  handle(channels.localAssetsRoot, () => root);
  handle(channels.listLocalAssets, async (filter) => {
    // A failed read becomes null and is answered below with an empty list and the folder, so the
    // page can still tell the user where the files are.
    const listing = await readAssetListing(host).catch(() => null);
    const filesAt = `文件仍在 ${root}`;
    if (!listing) return { ok: false, items: [], total: 0, root, error: `资产库索引无法读取；${filesAt}` };
    const { assets, total } = listing.page(filter ?? {});
    // This error accompanies a successful reply: `ok` stays true and the assets that could be
    // listed are shown next to the warning.
    const error = lacksEarlierAssets(host) ? `资产库索引曾损坏，之前的资产未列出；${filesAt}` : undefined;
    return { ok: true, items: assets.map(localAssetToRenderer), total, root, error };
  });

  handleFrom(channels.importLocalAssets, async (sender, request) => {
    try {
      // The trust check applies to requests that carry `urls`, even an empty list, since only
      // undefined skips it.
      if (request?.urls !== undefined && !host.isTrusted(sender)) throw new Error('媒体导入来源不受信任');
      return await importLocalAssets(host, request ?? {});
    } catch (error) {
      return { ok: false, canceled: false, items: [], errors: [maskedMessage(error, '导入资产失败')], root };
    }
  });
  handle(channels.updateLocalAsset, async (changes) => {
    try {
      return await updateLocalAsset(host, changes);
    } catch (error) {
      return { ok: false, error: maskedMessage(error, '更新资产失败') };
    }
  });
  handle(channels.deleteLocalAsset, async (id) => {
    try {
      return await deleteLocalAsset(host, id);
    } catch (error) {
      return { ok: false, deleted: false, error: maskedMessage(error, '删除资产失败') };
    }
  });
  handle(channels.readLocalAssetFile, async (id) => {
    try {
      return await readLocalAssetFile(host, id);
    } catch (error) {
      return { ...noFile, id, error: maskedMessage(error, '读取资产失败') };
    }
  });

  // Registers a media channel with its reader, so that both channels share the same trust checks
  // and the same failure reply.
  const handleMedia = (
    channel: typeof channels.readPublicMediaFile,
    read: (request: PublicMediaRequest) => Promise<PublicMedia>,
  ) =>
    handleFrom(channel, async (sender, request) => {
      try {
        if (!host.isTrusted(sender)) throw new Error('媒体读取来源不受信任');
        const media = await read(request);
        // The document may have changed while the file was being read. Checking again drops the
        // bytes, so they don't reach a document that did not ask for them.
        if (!host.isTrusted(sender)) throw new Error('媒体读取已取消');
        return { ok: true, ...media };
      } catch (error) {
        return { ...noFile, error: maskedMessage(error, '读取公开媒体失败') };
      }
    });
  handleMedia(channels.readPublicMediaFile, (request) => readCanvasPublicMedia(host, request));
  handleMedia(channels.readSavedMediaFile, readSavedMedia);
}
