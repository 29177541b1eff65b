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
    const error = await desktop.opener.openPath(resolveOutputFolder(host, target));
    if (error) throw new Error(error);
  });

  host.handleFrom(channels.setWindowMode, (sender, mode) => mainWindow.setWindowMode(sender.window, mode));
  host.handle(channels.closeWindow, async () => {
    // The answer would have no page to go to once the window is closed.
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
    // The page has its answer first; the installer that it downloaded takes over from here.
    setImmediate(() => desktop.process.quit());
  });
}
