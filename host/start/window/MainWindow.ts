import type { DesktopWindow, Displays, WindowOptions, Windows } from '../../../desktop/Desktop';
import type { TrustedSender } from '../../bridge/trustedSender';
import type { LocalStep } from '../../cloud/logLocalStep';
import { installDevWindowRecovery, loadDevServerWindow } from './developmentWindow';
import { macWindowLayout } from './macWindowBounds';
import { WindowSizing } from './WindowSizing';
import { type WindowMode, windowLayouts } from './windowLayouts';

interface Surroundings {
  windows: Windows;
  displays: Displays;
  trusted: TrustedSender;
  mac: boolean;
  isDev: boolean;
  /** The page comes from a server that may still be starting. */
  fromPageServer: boolean;
  title: string;
  iconPath: string;
  /** The document that the window shows, and the only one whose calls are trusted. */
  startDocument: string;
  log: (step: LocalStep) => void;
}

/** The main window. It can be closed and, on macOS, created again while the host keeps running. */
export class MainWindow {
  readonly #at: Surroundings;
  #window: DesktopWindow | null = null;
  #sizing: WindowSizing | null = null;

  constructor(surroundings: Surroundings) {
    this.#at = surroundings;
  }

  current(): DesktopWindow | null {
    return this.#window?.closed ? null : this.#window;
  }

  /** Resolves when the first attempt to load the page has ended; `loaded` is called for every later load. */
  async createWindow(loaded: () => void): Promise<void> {
    const { windows, displays, trusted, mac, startDocument, fromPageServer, log } = this.#at;
    const layout = await this.#firstLayout();
    const window = await windows.create({
      ...layout,
      title: this.#at.title,
      frameless: true,
      iconPath: this.#at.iconPath,
    });
    this.#window = window;
    const sizing = new WindowSizing(window, displays, mac, {
      width: layout.minWidth,
      height: layout.minHeight,
    });
    this.#sizing = sizing;
    if (mac) sizing.installMacWindowReconcile();
    if (this.#at.isDev) installDevWindowRecovery(window, fromPageServer ? startDocument : '', log);
    trusted.registerPlatformMainWindow(window, startDocument);
    window.onClosed(() => {
      if (this.#window !== window) return;
      this.#window = null;
      this.#sizing = null;
    });

    if (fromPageServer) await loadDevServerWindow(window, startDocument, log);
    else {
      await window.page
        .load(startDocument)
        .catch((error) => console.error('[orvx] the page did not load', error));
    }
    window.page.on('load-finished', loaded);
  }

  /** Any other mode, and any other window, changes nothing. */
  async setWindowMode(window: DesktopWindow | null, mode: WindowMode): Promise<void> {
    if (!window || window !== this.#window || !['auth', 'workspace'].includes(mode)) return;
    await this.#sizing?.setWindowMode(mode);
  }

  async #firstLayout(): Promise<
    Pick<WindowOptions, 'width' | 'height' | 'minWidth' | 'minHeight' | 'position'>
  > {
    if (!this.#at.mac) {
      const { size, minimum } = windowLayouts.others.auth;
      return { ...size, minWidth: minimum.width, minHeight: minimum.height };
    }
    const { bounds, ...minimum } = macWindowLayout('auth', await this.#at.displays.primaryWorkArea());
    const { x, y, ...size } = bounds;
    return { ...size, ...minimum, position: { x, y } };
  }
}
