import type { BusinessMode } from '../../contracts/values/businessMode';
import { asPlainObject } from '../../contracts/values/records';
import { scopedStorageKey } from '../base/accountScope';
import { surroundings } from '../base/surroundings';
import { writeIfRoom } from '../base/writeIfRoom';
import { writeVerified } from '../base/writeVerified';

// Where results are saved. The default root belongs to the computer, and a folder chosen on a page to its account.

const defaultOutputRootStorageKey = 'orvx.default.output.root.v1';
const outputDirStorageKey = 'orvx.output.dirs.v1';
const defaultOutputRootPromptedStorageKey = 'orvx.default.output.root.prompted.v1';
/** Tells open folder fields to refresh. */
export const defaultOutputRootChangeEvent = 'orvx.default.output.root.change';

export function rememberedDefaultOutputRoot(): string {
  try {
    return surroundings.storage.getItem(defaultOutputRootStorageKey)?.trim() ?? '';
  } catch {
    return '';
  }
}

/** Every page falls back to its folder under the new root. Throws, and changes nothing, when storage is full. */
export function rememberDefaultOutputRoot(folder: string): void {
  if (!folder.trim()) return;
  writeVerified(defaultOutputRootStorageKey, folder.trim(), '本地存储空间不足，默认保存路径未能保存');
  surroundings.storage.removeItem(scopedStorageKey(outputDirStorageKey));
  surroundings.events.dispatchEvent(new Event(defaultOutputRootChangeEvent));
}

export const markDefaultOutputRootPrompted = (): void =>
  void writeIfRoom(defaultOutputRootPromptedStorageKey, '1');

/** Pages whose folder is named after their key. */
const FOLDER_PAGES = new Set([
  'product',
  'detail',
  'white',
  'poster',
  'buyer_show',
  'buyer_show_batch',
  'outfit_batch',
  'pose_generation',
  'xiaohongshu_note',
  'douyin_post',
  'hot_clone',
  'multi_image',
  'product_package',
  'sku_image',
  'video',
  'batch',
]);

export function outputFolderForPage(page: string): string {
  if (page === 'videoBatch') return 'video_batch';
  return FOLDER_PAGES.has(page) ? page : 'result';
}

/** Joined the way the first part is written: "/…" is a path of macOS or Linux, everything else of Windows. */
export function joinPath(...parts: readonly string[]): string {
  const separator = parts[0]?.startsWith('/') ? '/' : '\\';
  const inner = (part: string, index: number) => (index > 0 ? part.replace(/^[\\/]+/, '') : part);
  const path = parts
    .map((part, index) => inner(part, index).replace(/[\\/]+$/, ''))
    .filter(Boolean)
    .join(separator);
  // Without its separator, a drive's name means the folder that was last used there.
  return /^[a-z]:$/i.test(path) ? path + separator : path;
}

export function defaultOutputDir(
  page: string,
  businessMode: BusinessMode,
  root = rememberedDefaultOutputRoot(),
): string {
  const modeFolder = businessMode === 'crossBorder' ? 'cross_border' : 'domestic';
  return root && joinPath(root, modeFolder, outputFolderForPage(page));
}

const outputDirKey = (page: string, businessMode: BusinessMode): string => `${businessMode}:${page}`;

/** Earlier versions kept the choices for the computer. They go to the account that signs in next. */
export function claimOutputDirs(): void {
  const choices = surroundings.storage.getItem(outputDirStorageKey);
  if (choices !== null && writeIfRoom(scopedStorageKey(outputDirStorageKey), choices))
    surroundings.storage.removeItem(outputDirStorageKey);
}

function readRememberedOutputDirs(): Record<string, unknown> {
  try {
    const choices = surroundings.storage.getItem(scopedStorageKey(outputDirStorageKey));
    return asPlainObject(JSON.parse(choices ?? '{}'));
  } catch {
    return {};
  }
}

export function rememberedOutputDir(page: string, businessMode: BusinessMode): string {
  const folder = readRememberedOutputDirs()[outputDirKey(page, businessMode)];
  return typeof folder === 'string' ? folder.trim() : '';
}

export const rememberedOutputDirs = (): string[] =>
  Object.values(readRememberedOutputDirs()).filter((folder) => typeof folder === 'string');

export function rememberOutputDir(page: string, businessMode: BusinessMode, folder: string): void {
  if (!folder.trim() || outputFolderRefusal(folder)) return;
  const folders = { ...readRememberedOutputDirs(), [outputDirKey(page, businessMode)]: folder.trim() };
  writeIfRoom(scopedStorageKey(outputDirStorageKey), JSON.stringify(folders));
}

/** Empty when nothing was chosen yet; the host then uses its default root. */
export const initialOutputDir = (page: string, businessMode: BusinessMode): string =>
  rememberedOutputDir(page, businessMode) || defaultOutputDir(page, businessMode);

/** Why a typed folder can't be used; empty when it can, or when none is given. */
export function outputFolderRefusal(folder = ''): string {
  const path = folder.trim();
  const platform = globalThis.orvanta?.platform;
  const isWindowsPath = /^(?:[a-z]:[\\/]|\\\\|\/\/)/i.test(path);
  const isAbsolute =
    platform === 'win32' ? isWindowsPath : path.startsWith('/') || (!platform && isWindowsPath);
  return !path || isAbsolute ? '' : '输出目录需要填写完整路径，请重新选择';
}
