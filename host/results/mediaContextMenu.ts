/*
 * Offers two native menu actions for a picture that a page names: saving a copy where the user
 * chooses, and opening the local file. `mediaContextLocalPath` decides the route, since a
 * non-empty path is treated as a file on this computer and an empty one as an address to download.
 * Nobody awaits the work that a menu entry starts, so both entries end in the same error dialog.
 * The actions inspect a local file again when they run, because the check made for the menu may be
 * outdated by then.
 */
import { join } from 'node:path';
import { withFileFailure } from '../../contracts/errors/safeUserMessage';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import type { DesktopWindow } from '../../desktop/Desktop';
import type { HostContext } from '../bridge/HostContext';
import { copyContent } from '../files/copyContent';
import { detectImageExtension } from '../files/fileSignatures';
import { inspectLocalImageFile } from '../files/inspectLocalImageFile';
import { replaceFile } from '../files/replaceFile';
import { mediaContextLocalPath } from './assetSource';

const mediaContextMaxBytes = 100 * 1024 * 1024;
const downloadTimeMs = 30_000;
const unnamed = '生成图片';

/** Shows the context menu of a result picture. Its actions and errors use native dialogs. */
export async function showMediaContextMenu(
  host: HostContext,
  owner: DesktopWindow | null,
  request: { asset: string; suggestedName?: string },
): Promise<void> {
  const showError = (error: unknown) => showMediaContextError(host, owner, error);
  try {
    const asset = String(request.asset ?? '').trim();
    if (!asset) throw new Error('图片地址为空');
    const path = mediaContextLocalPath(asset);
    // A failed inspection only disables the open entry. Saving stays available, because it
    // inspects without `requireSafeExtension`.
    const canOpen = path !== '' && (await inspectToOpen(path).then(Boolean, () => false));
    const save = () => saveMediaContextAsset(host, owner, asset, String(request.suggestedName || unnamed));
    const open = () => openMediaContextLocalFile(host, path);
    await host.desktop.menus.showContextMenu(
      [
        { label: '保存图片到…', run: () => void save().catch(showError) },
        { label: '打开本地文件', enabled: canOpen, run: () => void open().catch(showError) },
      ],
      owner,
    );
  } catch (error) {
    // Not awaited: the page doesn't wait for the dialog to close.
    void showError(error);
  }
}

async function showMediaContextError(
  { desktop }: HostContext,
  owner: DesktopWindow | null,
  error: unknown,
): Promise<void> {
  // A thrown value that isn't an Error, or an empty answer from `withFileFailure`, gets the
  // general text.
  const message = (error instanceof Error && withFileFailure(error.message)) || '图片操作失败，请稍后重试';
  await desktop.dialogs.message({ kind: 'error', title: '图片操作失败', message, owner });
}

async function saveMediaContextAsset(
  host: HostContext,
  owner: DesktopWindow | null,
  asset: string,
  suggestedName: string,
): Promise<void> {
  const source = mediaContextLocalPath(asset);
  if (source) {
    const { extension } = await inspectLocalImageFile(source, mediaContextMaxBytes);
    const target = await askForTarget(host, owner, suggestedName, extension);
    // The dialog may have been open for long, so the file is checked again.
    if (!target || target === source) return;
    await inspectLocalImageFile(source, mediaContextMaxBytes);
    await replaceFile(target, (temporary) => copyContent(source, temporary));
    return;
  }
  const limits = { maxBytes: mediaContextMaxBytes, timeoutMs: downloadTimeMs, isIdleTimeout: true };
  const { bytes } = await host.cloud.fetchPublicHttpAsset(asset, limits);
  // The extension comes from the bytes and not from the address. The dialog therefore opens after
  // the download, and content without a recognised signature never reaches it.
  const extension = detectImageExtension(bytes);
  if (!extension) throw new Error('下载内容不是受支持的图片文件');
  const target = await askForTarget(host, owner, suggestedName, extension);
  if (target) await replaceFile(target, bytes, { mode: 0o666 });
}

/** Null when the user cancels. */
function askForTarget(
  { desktop }: HostContext,
  owner: DesktopWindow | null,
  suggestedName: string,
  extension: string,
): Promise<string | null> {
  // Drops only the last ending, as the detected one is added: `a.b.webp` with a detected `png`
  // becomes `a.b.png`. A bare `.png` leaves nothing, so `unnamed` is used.
  const stem = suggestedName.replace(/\.[^.]+$/, '');
  return desktop.dialogs.save({
    title: '保存图片到…',
    defaultPath: join(desktop.folders.path('downloads'), `${safeFilePart(stem || unnamed)}.${extension}`),
    filters: [{ name: '图片', extensions: [extension] }],
    owner,
  });
}

const inspectToOpen = (path: string) =>
  inspectLocalImageFile(path, mediaContextMaxBytes, { requireSafeExtension: true });

async function openMediaContextLocalFile({ desktop }: HostContext, path: string): Promise<void> {
  if (!path) throw new Error('该图片尚未保存为本地文件');
  await inspectToOpen(path);
  // A failure to open is answered as text, so a non-empty answer is thrown to reach the error
  // dialog.
  const error = await desktop.opener.openPath(path);
  if (error) throw new Error(error);
}
