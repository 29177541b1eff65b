import type { ProtocolConnection } from '../chromium/ProtocolConnection';
import type { DesktopWindow, WindowOptions, Windows } from '../Desktop';
import { ChromiumDisplays } from './ChromiumDisplays';
import { ChromiumPage } from './ChromiumPage';
import { ChromiumWindow } from './ChromiumWindow';
import type { X11Window, X11Windows } from './x11/X11Windows';

interface Opened {
  targetId: string;
  page: ChromiumPage;
}

interface Surroundings {
  connection: ProtocolConnection;
  x11: X11Windows | null;
  /** The size in which the browser opens its first window in the middle of the screen; null where it does not. */
  centredSize: { width: number; height: number } | null;
  /** The global under which documents expose their listeners to the shell. */
  listenersName: string;
  /** Runs first in the windows that pages open to show a result. */
  viewerScript: string;
  /** Sets up everything that a page needs before its first document runs. */
  prepare(window: ChromiumWindow, options: WindowOptions): Promise<void>;
}

/** The program's windows. The browser opens the first one during its own start, which saves time. */
export class ChromiumWindows implements Windows {
  readonly displays: ChromiumDisplays;
  private readonly at: Surroundings;
  private readonly windows = new Map<string, ChromiumWindow>();
  private readonly first: Promise<Opened>;
  private readonly firstX11: X11Window | null;
  private lastId = 0;
  private front: ChromiumWindow | null = null;
  private expecting: ((opened: Opened) => void) | null = null;

  /** Created before the browser starts, so that its first window isn't missed. */
  constructor(surroundings: Surroundings) {
    this.at = surroundings;
    this.first = this.next();
    this.firstX11 = this.nextX11();
    this.displays = new ChromiumDisplays(async () => {
      const [window] = this.windows.values();
      return window?.page ?? (await this.first).page;
    });
    const { connection, listenersName, viewerScript } = surroundings;
    const { browser } = connection;
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, openerId } }) => {
      const session = connection.session(sessionId);
      if (this.expecting) this.expecting({ targetId, page: new ChromiumPage(session, listenersName) });
      else if (openerId) {
        // A page opened it to show a result; the browser manages it.
        session.tell('Page.enable');
        session.tell('Page.addScriptToEvaluateOnNewDocument', { source: viewerScript, worldName: 'viewer' });
        session.tell('Runtime.runIfWaitingForDebugger');
      }
      // A page of the browser itself, such as its settings. A key can open one while a page hangs or has crashed.
      else browser.tell('Target.closeTarget', { targetId });
      this.expecting = null;
    });
    browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      const window = this.windows.get(sessionId);
      if (!window) return;
      this.windows.delete(sessionId);
      window.end();
      // Result windows would keep the program running without a main window, and block a new start.
      if (this.windows.size === 0) browser.tell('Browser.close');
    });
    browser.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    });
  }

  async create(options: WindowOptions): Promise<DesktopWindow> {
    this.lastId += 1;
    const isFirst = this.lastId === 1;
    const { connection, prepare } = this.at;
    const id = this.lastId;
    const x11 = isFirst ? this.firstX11 : this.nextX11();
    const { targetId, page } = await (isFirst ? this.first : this.open(options));
    const { displays } = this;
    const window = new ChromiumWindow(
      { id, targetId, page, x11, displays, browser: connection.browser },
      options.frameless,
    );
    this.windows.set(page.session.id ?? '', window);
    const { centredSize } = this.at;
    const isCentred =
      isFirst && centredSize?.width === options.width && centredSize.height === options.height;
    await Promise.all([prepare(window, options), place(window, options, isCentred)]);
    return window;
  }

  all(): DesktopWindow[] {
    return [...this.windows.values()];
  }

  focused(): DesktopWindow | null {
    return this.front?.closed ? null : this.front;
  }

  setFocus(window: ChromiumWindow, focused: boolean): void {
    if (focused) this.front = window;
    else if (this.front === window) this.front = null;
  }

  /** Further windows are opened by a page of the program, which makes them plain windows like the first. */
  private async open({ width, height }: WindowOptions): Promise<Opened> {
    const [opener] = this.windows.values();
    if (!opener) throw new Error('The browser ended with its last window');
    const opened = this.next();
    // In an isolated world, because the page script overrides `open`.
    const { session, frames } = opener.page;
    const { executionContextId } = await session.send('Page.createIsolatedWorld', { frameId: frames.topId });
    await session.send('Runtime.evaluate', {
      contextId: executionContextId,
      expression: `void open('about:blank', '_blank', 'noopener,popup,width=${width},height=${height}')`,
      userGesture: true,
    });
    return opened;
  }

  private next(): Promise<Opened> {
    return new Promise((resolve) => {
      this.expecting = resolve;
    });
  }

  private nextX11(): X11Window | null {
    return this.at.x11?.next() ?? null;
  }
}

/** While the window is still empty, so that nobody sees it move. */
async function place(window: ChromiumWindow, options: WindowOptions, isCentred: boolean): Promise<void> {
  const { width, height, minWidth, minHeight, position } = options;
  // The browser centres windows only at a scale of 1, and the first page's process is still starting.
  await window.setMinimumSize(minWidth, minHeight, isCentred ? 1 : undefined);
  const size = { width, height };
  if (position) await window.setBounds({ ...position, ...size });
  else if (!isCentred) await window.centre(size);
}
