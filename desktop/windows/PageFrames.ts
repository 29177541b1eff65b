import { EventEmitter } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import type { ProtocolSession } from '../chromium/ProtocolConnection';
import type { PageFrame } from '../Desktop';

class Frame implements PageFrame {
  address = '';
}

/** Where a frame's script runs. */
export interface ScriptContext {
  readonly frame: PageFrame;
  /** Unique, unlike the browser's ids, which restart after a crash. */
  readonly uniqueId: string;
  readonly origin: string;
}

interface FrameNotices {
  /** The top frame shows another document; `unreachable` names the address when it is the browser's error page. */
  arrived: [unreachable: string | undefined];
  navigating: [frame: PageFrame];
  movedWithin: [frame: PageFrame];
}

/** The frames of a page with their current addresses, and the script contexts that belong to them. */
export class PageFrames extends EventEmitter<FrameNotices> {
  private readonly frames = new Map<string, Frame>();
  private readonly contexts = new Map<number, ScriptContext>();
  topId = '';

  constructor(session: ProtocolSession) {
    super();
    this.follow(session);
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return;
      this.topId = frame.id;
      this.emit('arrived', frame.unreachableUrl);
    });
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { id, uniqueId, origin, auxData } = context;
      if (!auxData?.isDefault) return;
      this.contexts.set(id, { frame: this.frame(auxData.frameId), uniqueId, origin });
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      this.contexts.delete(executionContextId);
    });
    session.on('Runtime.executionContextsCleared', () => this.contexts.clear());
  }

  /** Reads the frames that existed before events were enabled. What an event has told meanwhile is newer. */
  async begin(session: ProtocolSession): Promise<void> {
    const { frameTree } = await session.send('Page.getFrameTree');
    this.topId ||= frameTree.frame.id;
    this.learnTree(frameTree);
  }

  get top(): PageFrame | null {
    return this.frames.get(this.topId) ?? null;
  }

  /** Undefined for a document that has gone. */
  context(number: number): ScriptContext | undefined {
    return this.contexts.get(number);
  }

  topContext(): ScriptContext | undefined {
    return [...this.contexts.values()].find(({ frame }) => frame === this.top);
  }

  /** The page's process or window is gone. */
  clear(): void {
    for (const frame of this.frames.values()) frame.address = '';
    this.frames.clear();
    this.contexts.clear();
  }

  private follow(session: ProtocolSession): void {
    session.on('Page.frameStartedNavigating', ({ frameId }) => this.emit('navigating', this.frame(frameId)));
    session.on('Page.frameNavigated', ({ frame }) => this.learn(frame));
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = this.frame(frameId);
      frame.address = url;
      this.emit('movedWithin', frame);
    });
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'swap') return;
      this.frame(frameId).address = '';
      this.frames.delete(frameId);
    });
    // Cross-site frames run in separate processes, each with its own events.
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      const inner = session.inner(sessionId);
      this.follow(inner);
      inner.tell('Page.enable');
    });
    const options = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };
    session.tell('Target.setAutoAttach', { ...options, filter: [{ type: 'iframe' }] });
  }

  private learnTree({ frame, childFrames }: Protocol.Page.FrameTree): void {
    if (!this.frame(frame.id).address) this.learn(frame);
    for (const child of childFrames ?? []) this.learnTree(child);
  }

  private learn({ id, url, urlFragment }: Protocol.Page.Frame): void {
    this.frame(id).address = url + (urlFragment ?? '');
  }

  private frame(id: string): Frame {
    let frame = this.frames.get(id);
    if (!frame) {
      frame = new Frame();
      this.frames.set(id, frame);
    }
    return frame;
  }
}
