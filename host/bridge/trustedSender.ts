import type { CallSender, DesktopWindow, Page } from '../../desktop/Desktop';

/**
 * Decides which callers may act with the user's login: only the main window's own document. Trust is computed on every
 * check, so it ends as soon as the window shows another document.
 */
export class TrustedSender {
  #registered: { window: DesktopWindow; documentUrl: string } | null = null;
  readonly #documentChanged: ((page: Page) => void)[] = [];

  /** Called before the window's document starts to load. A new main window takes the place of the old. */
  registerPlatformMainWindow(window: DesktopWindow, documentUrl: string): void {
    const registration = { window, documentUrl };
    this.#registered = registration;
    const changed = () => this.invalidatePlatformMainSender(window.page);
    window.page.on('navigation-started', changed);
    window.page.on('in-page-navigation', changed);
    window.page.on('crashed', changed);
    window.page.on('destroyed', changed);
    window.onClosed(() => {
      changed();
      if (this.#registered === registration) this.#registered = null;
    });
  }

  isTrustedPlatformMainSender(page: Page): boolean {
    const registered = this.#registered;
    if (!registered || registered.window.closed || registered.window.page !== page || page.destroyed) {
      return false;
    }
    const address = withoutFragment(page.topFrame?.address);
    return address !== null && address === withoutFragment(registered.documentUrl);
  }

  /** Never true for a frame inside the page, whatever it shows. */
  isTrustedPlatformMainEvent(sender: CallSender): boolean {
    return this.isTrustedPlatformMainSender(sender.page) && sender.frame === sender.page.topFrame;
  }

  /** Called whenever the document may have changed. */
  onDocumentChanged(listener: (page: Page) => void): void {
    this.#documentChanged.push(listener);
  }

  invalidatePlatformMainSender(page: Page): void {
    for (const listener of this.#documentChanged) {
      try {
        listener(page);
      } catch (error) {
        // A failing listener must not keep the others from running.
        console.error('[orvx] a login could not be released', error);
      }
    }
  }
}

function withoutFragment(address = ''): string | null {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  url.hash = '';
  return url.href;
}
