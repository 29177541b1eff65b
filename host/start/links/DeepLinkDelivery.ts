import type { BridgeEvent } from '../../../contracts/bridge/channel';
import { bridgeEvents } from '../../../contracts/bridge/channels';
import type { DesktopWindow } from '../../../desktop/Desktop';
import { navigatePageFromUrl, passwordSuccessFromUrl, registerSuccessFromUrl } from './deepLinks';

const { onRegisterSuccess, onPasswordSuccess, onNavigatePage } = bridgeEvents;

/**
 * Delivers links to the main window's page. Without a window, the latest link of each kind is held until there is one.
 */
export class DeepLinkDelivery {
  readonly #mainWindow: () => DesktopWindow | null;
  readonly #held = new Map<string, unknown>();

  constructor(mainWindow: () => DesktopWindow | null) {
    this.#mainWindow = mainWindow;
  }

  /** False when the link isn't recognised. */
  handleProtocolUrl(link: string): boolean {
    const registered = registerSuccessFromUrl(link);
    if (registered) {
      this.#deliver(onRegisterSuccess, registered);
      return true;
    }
    const changed = passwordSuccessFromUrl(link);
    if (changed) {
      this.#deliver(onPasswordSuccess, changed);
      return true;
    }
    const target = navigatePageFromUrl(link);
    if (!target) return false;
    const window = this.#deliver(onNavigatePage, target);
    // The window may close meanwhile.
    if (window) bringToFront(window).catch(() => {});
    return true;
  }

  /** Called whenever the main window's page has loaded. */
  flush(): void {
    const page = this.#mainWindow()?.page;
    if (!page) return;
    for (const { name } of [onRegisterSuccess, onPasswordSuccess, onNavigatePage]) {
      if (!this.#held.has(name)) continue;
      const payload = this.#held.get(name);
      this.#held.delete(name);
      page.send(name, payload);
    }
  }

  #deliver<Payload>(event: BridgeEvent<Payload>, payload: NoInfer<Payload>): DesktopWindow | null {
    const window = this.#mainWindow();
    if (window) {
      this.#held.delete(event.name);
      window.page.send(event.name, payload);
    } else {
      this.#held.set(event.name, payload);
    }
    return window;
  }
}

async function bringToFront(window: DesktopWindow): Promise<void> {
  if (await window.isMinimized()) await window.restore();
  await window.focus();
}
