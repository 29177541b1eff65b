import { EventEmitter } from 'node:events';
import type { EditCommand } from '../calls/messages';
import type { ProtocolSession } from '../chromium/ProtocolConnection';
import type { Page, PageFrame } from '../Desktop';
import { PageFrames, type ScriptContext } from './PageFrames';
import { watchAnswers } from './watchAnswers';

/** One document tree in a window. */
export class ChromiumPage implements Page {
  private static lastId = 0;
  readonly id: number;
  readonly session: ProtocolSession;
  readonly frames: PageFrames;
  destroyed = false;
  private readonly notices = new EventEmitter();
  private readonly listenersName: string;
  /** False while the browser shows its own page about an address that it could not load. */
  private reached = true;
  /** Why the load that is about to fail does so, as far as it is known. */
  private reason: string | undefined;
  private stopWatching: (() => void) | null = null;
  /** A load that the browser started itself, whose response is held until `admit`. */
  begun: { address: string; admit(): Promise<void> } | null = null;

  /** `listenersName` is the global under which a document exposes its listeners to the shell. */
  constructor(session: ProtocolSession, listenersName: string) {
    ChromiumPage.lastId += 1;
    this.id = ChromiumPage.lastId;
    this.session = session;
    this.frames = new PageFrames(session);
    this.listenersName = listenersName;
    const { frames, notices } = this;
    notices.setMaxListeners(0);
    frames.on('navigating', (frame) => notices.emit('navigation-started', frame));
    frames.on('movedWithin', (frame) => notices.emit('in-page-navigation', frame));
    frames.on('arrived', (unreachable) => {
      this.reached = unreachable === undefined;
      if (unreachable === undefined) return;
      const { reason = 'the address could not be reached' } = this;
      this.reason = undefined;
      notices.emit('load-failed', { address: unreachable, reason });
    });
    session.on('Page.loadEventFired', () => {
      // Clears the history, so that no key, gesture or mouse button can navigate back.
      session.tell('Page.resetNavigationHistory');
      if (this.reached) notices.emit('load-finished');
    });
    session.on('Inspector.targetCrashed', () => {
      frames.clear();
      notices.emit('crashed', 'crashed');
    });
  }

  /** Enables protocol events and reads the initial state. */
  async begin(): Promise<void> {
    const { session } = this;
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      // Stack traces aren't needed, and capturing them makes the browser reparse whole scripts at every start.
      session.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
      session.send('Inspector.enable'),
      this.frames.begin(session),
    ]);
  }

  get topFrame(): PageFrame | null {
    return this.frames.top;
  }

  async load(address: string): Promise<void> {
    const { begun } = this;
    this.begun = null;
    await this.finishLoad(async () => {
      if (begun?.address === address) {
        await begun.admit();
        return true;
      }
      const { errorText, loaderId } = await this.session.send('Page.navigate', { url: address });
      // Without an error page, no failure event will follow.
      if (errorText === 'net::ERR_ABORTED') throw new Error(`${address}: ${errorText}`);
      this.reason = errorText;
      return loaderId !== undefined;
    });
  }

  /** Runs what begins a load and waits for its end; `begin` answers false when no document is loaded. */
  private async finishLoad(begin: () => Promise<boolean>): Promise<void> {
    let forget = () => {};
    const ended = new Promise<void>((resolve, reject) => {
      const removers = [
        this.on('load-finished', resolve),
        this.on('load-failed', ({ address, reason }) => reject(new Error(`${address}: ${reason}`))),
        this.on('crashed', (reason) => reject(new Error(`The page ended while it loaded: ${reason}`))),
        this.on('destroyed', () => reject(new Error('The window was closed while its page loaded'))),
      ];
      forget = () => {
        for (const remove of removers) remove();
      };
    });
    // `begin` may fail first, with a better reason.
    ended.catch(() => {});
    try {
      if (await begin()) await ended;
    } finally {
      forget();
    }
  }

  async reload(): Promise<void> {
    await this.session.send('Page.reload', { ignoreCache: true });
  }

  send(event: string, payload: unknown): void {
    const context = this.frames.topContext();
    if (context === undefined) return;
    this.tell(context, `event(${JSON.stringify(event)},${JSON.stringify(JSON.stringify(payload ?? null))})`);
  }

  /** Calls a listener of a document. Does nothing when the document is gone. */
  tell({ uniqueId }: ScriptContext, call: string): void {
    const expression = `void ${this.listenersName}.${call}`;
    this.session.tell('Runtime.evaluate', { expression, uniqueContextId: uniqueId, silent: true });
  }

  /** Runs an expression in the top document. */
  async evaluate<Value>(expression: string): Promise<Value> {
    const { result, exceptionDetails } = await this.session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** How many of the screen's pixels are one of the page's, apart from the user's zoom. */
  async screenScale(): Promise<number> {
    const [ratio, { cssVisualViewport }] = await Promise.all([
      this.evaluate<number>('devicePixelRatio'),
      this.session.send('Page.getLayoutMetrics'),
    ]);
    return ratio / (cssVisualViewport.zoom ?? 1);
  }

  /** Runs an editing command in the focused text field. */
  async edit(command: EditCommand): Promise<void> {
    await this.session.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: [command] });
  }

  /** The local path of a file that the user picked in the page. */
  async pickedPath({ uniqueId }: ScriptContext, id: string): Promise<string> {
    const { result } = await this.session.send('Runtime.evaluate', {
      expression: `${this.listenersName}.pickedFile(${JSON.stringify(id)})`,
      uniqueContextId: uniqueId,
    });
    if (!result.objectId) throw new Error('The page no longer has the file');
    const { path } = await this.session.send('DOM.getFileInfo', { objectId: result.objectId });
    this.session.tell('Runtime.releaseObject', { objectId: result.objectId });
    return path;
  }

  on(notice: 'navigation-started', listener: (frame: PageFrame) => void): () => void;
  on(notice: 'in-page-navigation', listener: (frame: PageFrame) => void): () => void;
  on(notice: 'load-finished', listener: () => void): () => void;
  on(notice: 'load-failed', listener: (failure: { address: string; reason: string }) => void): () => void;
  on(notice: 'crashed', listener: (reason: string) => void): () => void;
  on(notice: 'unresponsive' | 'destroyed', listener: () => void): () => void;
  on<Detail>(notice: string, listener: (detail: Detail) => void): () => void {
    this.notices.on(notice, listener);
    if (notice === 'unresponsive') this.watch();
    return () => this.notices.off(notice, listener);
  }

  /** The window is gone. */
  end(): void {
    this.destroyed = true;
    this.stopWatching?.();
    this.frames.clear();
    this.notices.emit('destroyed');
  }

  /** Started only when there is a listener. */
  private watch(): void {
    const ask = () => this.session.send('Runtime.evaluate', { expression: '0' });
    this.stopWatching ??= watchAnswers(ask, () => this.notices.emit('unresponsive'));
  }
}
