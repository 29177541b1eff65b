/*
 * Picks the dialogs of the running platform, with zenity for all but macOS and Windows. Failures
 * of the file dialogs get a message for the user and keep their cause; message dialogs fail with
 * their original error.
 */
import type { Dialogs } from '../../Desktop';
import { macDialogs } from './macDialogs';
import { windowsDialogs } from './windowsDialogs';
import { zenityDialogs } from './zenityDialogs';

const platforms: Partial<Record<NodeJS.Platform, Dialogs>> = { darwin: macDialogs, win32: windowsDialogs };
const dialogs = platforms[process.platform] ?? zenityDialogs;

function notShown(cause: unknown): never {
  throw new Error('文件选择窗口无法打开，请重启电脑后重试', { cause });
}

/** The dialogs of the system that this program runs on. */
export const systemDialogs: Dialogs = {
  ...dialogs,
  open: (options) => dialogs.open(options).catch(notShown),
  save: (options) => dialogs.save(options).catch(notShown),
};
