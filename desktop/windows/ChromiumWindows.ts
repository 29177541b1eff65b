import type { ProtocolConnection, ProtocolSession } from '../chromium/ProtocolConnection';
import type { DesktopWindow, WindowOptions, Windows } from '../Desktop';
import { ChromiumDisplays } from './ChromiumDisplays';
import { ChromiumPage } from './ChromiumPage';
import { ChromiumWindow } from './ChromiumWindow';

interface Target {
  id: string;
  session: ProtocolSession;
}

interface Surroundings {
  connection: ProtocolConnection;
  /** The name under which documents hear the shell. */
  ears: string;
  /** Sets up everything a page needs before its first document runs. */
  prepare(window: ChromiumWindow, options: WindowOptions): Promise<void>;
  firstLoad: NonNullable<ChromiumPage['begun']>;
}

/** The program's windows. The browser opens the first by itself when it starts, so that nobody waits for it. */
export class ChromiumWindows implements Windows {
  readonly displays = new ChromiumDisplays(async () => (await this.first).session);
  private readonly at: Surroundings;
  private readonly windows = new Set<ChromiumWindow>();
  private readonly first: Promise<Target>;
  private lastId = 0;
  private expecting: ((target: Target) => void) | null;

  constructor(surroundings: Surroundings) {
    this.at = surroundings;
    this.expecting = null;
    this.first = this.nextTarget();
    const { connection } = surroundings;
    const { browser } = connection;
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const target = { id: targetInfo.targetId, session: connection.session(sessionId) };
      const expecting = this.expecting;
      this.expecting = null;
      if (expecting) expecting(target);
      else target.session.tell('Runtime.runIfWaitingForDebugger');
    });
    browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      connection.forget(sessionId);
      for (const window of this.windows) if (window.page.session.id === sessionId) this.forget(window);
    });
    browser.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    });
  }

  async create(options: WindowOptions): Promise<DesktopWindow> {
    const isFirst = this.lastId === 0;
    this.lastId += 1;
    const id = this.lastId;
    const { id: targetId, session } = isFirst ? await this.first : await this.open(options);
    const page = new ChromiumPage(session, this.at.ears);
    const window = new ChromiumWindow(id, targetId, page, this.at.connection.browser, this.displays);
    this.windows.add(window);
    if (isFirst) page.begun = this.at.firstLoad;
    await this.at.prepare(window, options);
    return window;
  }

  all(): DesktopWindow[] {
    return [...this.windows];
  }

  focused(): DesktopWindow | null {
    return null;
  }

  /** Further windows are opened by a page of the program, which makes them plain windows like the first. */
  private async open({ width, height }: WindowOptions): Promise<Target> {
    const [opener] = this.windows;
    if (!opener) throw new Error('The browser ended with its last window');
    const opened = this.nextTarget();
    await opener.page.session.send('Runtime.evaluate', {
      expression: `void open('about:blank', '_blank', 'noopener,popup,width=${width},height=${height}')`,
      userGesture: true,
    });
    return opened;
  }

  private nextTarget(): Promise<Target> {
    return new Promise((resolve) => {
      this.expecting = resolve;
    });
  }

  private forget(window: ChromiumWindow): void {
    this.windows.delete(window);
    window.end();
  }
}
