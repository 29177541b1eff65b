import { access } from 'node:fs/promises';
import { channels } from '../../contracts/bridge/channels';
import type { HostContext } from '../bridge/HostContext';
import { resolveOutputFolder } from '../results/resolveOutputFolder';
import type { MainWindow } from './window/MainWindow';

/** The channels of the window and of the program itself. */
export function registerProgramChannels(host: HostContext, mainWindow: MainWindow): void {
  const { desktop } = host;

  host.handle(channels.openPath, async (path) => {
    const target = typeof path === 'string' ? path.trim() : '';
    if (!target) throw new Error('invalid local path');
    const file = resolveOutputFolder(host, target);
    // Some systems report success, or nothing that a user understands, for what is gone.
    await access(file);
    const error = await desktop.opener.openPath(file);
    if (error) throw new Error(error);
  });

  host.handleFrom(channels.setWindowMode, (sender, mode) => mainWindow.setWindowMode(sender.window, mode));
  host.handle(channels.closeWindow, async () => {
    // Deferred, so that the reply reaches the page before its window closes.
    setImmediate(() => void mainWindow.current()?.close());
  });
  host.handle(channels.minimizeWindow, async () => mainWindow.current()?.minimize());
  host.handle(channels.toggleMaximizeWindow, async () => {
    const window = mainWindow.current();
    if (!window) return;
    await ((await window.isMaximized()) ? window.restore() : window.maximize());
  });

  host.handleFrom(channels.quitAppForUpdate, (sender) => {
    if (!host.isTrusted(sender)) throw new Error('UNTRUSTED_SENDER');
    // Deferred, so that the reply reaches the page first.
    setImmediate(() => desktop.process.quit());
  });
}
