/*
 * Connects the result channels to the functions behind them and starts two cleanups, one at once
 * and one after a minute. Most handlers only pass the host and the request on. Those for choosing
 * a folder, caching an asset and showing the menu also supply defaults, shape the error reply or
 * pick the owner window.
 */
import { channels } from '../../contracts/bridge/channels';
import type { HostContext } from '../bridge/HostContext';
import { maskedMessage } from '../cloud/maskedMessage';
import { defaultCacheRoot } from '../files/installFolders';
import { localPreviewProtocol } from './assetSource';
import { cacheGeneratedAsset } from './cacheGeneratedAsset';
import { defaultOutputRoot } from './defaultOutputRoot';
import { fileUrls, localPreviewExists, previewFile } from './localPreviews';
import { showMediaContextMenu } from './mediaContextMenu';
import { prepareProductPackage, writeProductPackage } from './productPackage';
import { removeTiles } from './removeTiles';
import { saveGeneratedImages } from './saveGeneratedImages';
import { limitReceipts } from './saveReceipts';
import { sliceForPage } from './sliceForPage';
import { canSaveInto, removeAbandonedFolders } from './temporaryFolders';

export function registerResultChannels(host: HostContext): void {
  const { handle, handleFrom, desktop } = host;
  // What can't be removed now is tried again at the next start.
  removeAbandonedFolders(host).catch(() => {});
  // Not during the start, which it would slow down.
  setTimeout(() => limitReceipts(host).catch(() => {}), 60_000).unref();

  desktop.files.serveScheme(localPreviewProtocol, (address) => previewFile(host, address));
  handle(channels.fileUrls, fileUrls);
  handle(channels.localPreviewExists, localPreviewExists);

  handle(channels.saveGeneratedImages, (request) => saveGeneratedImages(host, request));
  handle(channels.getDefaultOutputRoot, () => defaultOutputRoot(host));
  handle(channels.selectDirectory, async (currentPath) => {
    // Text that is blank, or a value that isn't text, makes the dialog start at the default output
    // root.
    const current = typeof currentPath === 'string' && currentPath.trim() ? currentPath : '';
    const [chosen = ''] = await desktop.dialogs.open({
      title: '选择输出目录',
      kind: 'folder',
      defaultPath: current || defaultOutputRoot(host),
      owner: desktop.windows.focused() ?? host.mainWindow(),
    });
    return chosen;
  });

  handle(channels.canSaveInto, (folder) => canSaveInto(host, folder));

  handle(channels.sliceGeneratedImage, (request) => sliceForPage(host, request));
  handle(channels.removeTiles, (tiles) => removeTiles(host, tiles));
  handle(channels.getDefaultCacheRoot, () => defaultCacheRoot(host));
  // A failure is answered as a normal reply with `ok: false` and empty paths, so the page's call
  // doesn't reject. The error text goes through `maskedMessage` first.
  handle(channels.cacheGeneratedAsset, async ({ url, baseName }) => {
    try {
      if (typeof url !== 'string' || !url) throw new Error('missing url');
      // An empty name is passed on as undefined, just like a missing one.
      return { ok: true, ...(await cacheGeneratedAsset(host, url, baseName || undefined)) };
    } catch (error) {
      return { ok: false, path: '', previewUrl: '', error: maskedMessage(error, 'cache failed') };
    }
  });

  // Uses `handleFrom` because the native menu and dialogs should belong to the window that asked.
  // The main window takes over when the sender has none.
  handleFrom(channels.showMediaContextMenu, (sender, request) =>
    showMediaContextMenu(host, sender.window ?? host.mainWindow(), request),
  );
  handle(channels.productPackagePrepareDirectory, (request) => prepareProductPackage(host, request));
  handle(channels.productPackageWriteFiles, (request) => writeProductPackage(host, request));
}
