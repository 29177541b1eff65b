import { EventEmitter } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import type { ProtocolSession } from '../chromium/ProtocolConnection';
import type { PageFrame } from '../Desktop';

class Frame implements PageFrame {
  address = '';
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
  private readonly contexts = new Map<number, Frame>();
  topId = '';

  constructor(session: ProtocolSession) {
    super();
    session.on('Page.frameStartedNavigating', ({ frameId }) => this.emit('navigating', this.frame(frameId)));
    session.on('Page.frameNavigated', ({ frame }) => {
      this.learn(frame);
      if (!frame.parentId) this.emit('arrived', frame.unreachableUrl);
    });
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
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.auxData?.isDefault) this.contexts.set(context.id, this.frame(context.auxData.frameId));
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      this.contexts.delete(executionContextId);
    });
    session.on('Runtime.executionContextsCleared', () => this.contexts.clear());
  }

  get top(): PageFrame | null {
    return this.frames.get(this.topId) ?? null;
  }

  /** The frame whose script made a call. */
  ofContext(context: number): PageFrame | null {
    return this.contexts.get(context) ?? null;
  }

  /** Where the top frame's script runs. */
  topContext(): number | undefined {
    const { top } = this;
    for (const [context, frame] of this.contexts) if (frame === top) return context;
    return undefined;
  }

  learnTree({ frame, childFrames }: Protocol.Page.FrameTree): void {
    this.learn(frame);
    for (const child of childFrames ?? []) this.learnTree(child);
  }

  /** The page's process or window is gone. */
  clear(): void {
    for (const frame of this.frames.values()) frame.address = '';
    this.frames.clear();
    this.contexts.clear();
  }

  private learn({ id, parentId, url, urlFragment }: Protocol.Page.Frame): void {
    this.frame(id).address = url + (urlFragment ?? '');
    if (!parentId) this.topId = id;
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
