import type { Protocol } from 'devtools-protocol';
import type { PageMessage } from '../calls/messages';
import type { ProtocolSession } from '../chromium/ProtocolConnection';
import type { DesktopWindow, Displays, Rectangle } from '../Desktop';
import type { ChromiumPage } from './ChromiumPage';
import type { X11Window } from './x11/X11Windows';

interface Parts {
  id: number;
  targetId: string;
  page: ChromiumPage;
  browser: ProtocolSession;
  displays: Displays;
  /** The same window as the window manager knows it; null where the system allows no more than the browser. */
  x11: X11Window | null;
}

/** A window of the browser that shows one page and nothing else. */
export class ChromiumWindow implements DesktopWindow {
  readonly id: number;
  readonly page: ChromiumPage;
  readonly frameless: boolean;
  closed = false;
  private readonly parts: Parts;
  private readonly closedListeners = new Set<() => void>();
  private minimum = { width: 0, height: 0 };
  /** The latest size of a resize drag, while an earlier one is still being applied. */
  private pulling: Rectangle | null = null;

  constructor(parts: Parts, frameless: boolean) {
    this.parts = parts;
    this.id = parts.id;
    this.page = parts.page;
    this.frameless = frameless && parts.x11 !== null;
    parts.x11?.wish({ frameless });
  }

  async bounds(): Promise<Rectangle> {
    const { left = 0, top = 0, width = 0, height = 0 } = await this.state();
    return { x: left, y: top, width, height };
  }

  /** A maximised or minimised window keeps its place, as window managers have it. */
  async setBounds({ x, y, width, height }: Partial<Rectangle>): Promise<void> {
    const wanted = { left: x, top: y, width, height };
    const whole = Object.entries(wanted).flatMap(([side, value]) =>
      value === undefined ? [] : [[side, Math.round(value)]],
    );
    await this.change(Object.fromEntries(whole));
  }

  /** `knownScale` is the screen's; without it the page is asked. */
  async setMinimumSize(width: number, height: number, knownScale?: number): Promise<void> {
    this.minimum = { width, height };
    const { x11, page } = this.parts;
    if (!x11) return;
    const scale = knownScale ?? (await page.screenScale());
    const minimum = { width: Math.round(width * scale), height: Math.round(height * scale) };
    await x11.wish({ minimum });
  }

  async centre(size?: { width: number; height: number }): Promise<void> {
    const bounds = await this.bounds();
    const area = await this.parts.displays.workAreaFor(bounds);
    const { width, height } = size ?? bounds;
    await this.setBounds({
      x: area.x + Math.max(0, (area.width - width) / 2),
      y: area.y + Math.max(0, (area.height - height) / 2),
      ...size,
    });
  }

  async isMaximized(): Promise<boolean> {
    return (await this.state()).windowState === 'maximized';
  }

  async isMinimized(): Promise<boolean> {
    return (await this.state()).windowState === 'minimized';
  }

  async maximize(): Promise<void> {
    await this.change({ windowState: 'maximized' });
  }

  async minimize(): Promise<void> {
    await this.change({ windowState: 'minimized' });
  }

  async restore(): Promise<void> {
    await this.change({ windowState: 'normal' });
  }

  async focus(): Promise<void> {
    const { browser, targetId, x11 } = this.parts;
    await browser.send('Target.activateTarget', { targetId });
    await x11?.activate();
  }

  async close(): Promise<void> {
    const { browser, targetId } = this.parts;
    // With its last window the browser ends, and may not answer any more.
    browser.tell('Target.closeTarget', { targetId });
  }

  onClosed(listener: () => void): () => void {
    this.closedListeners.add(listener);
    return () => this.closedListeners.delete(listener);
  }

  /** While a dialog of this window is open. */
  async ignoreInput(ignore: boolean): Promise<void> {
    await this.page.session.send('Input.setIgnoreInputEvents', { ignore });
  }

  /** The window's number on an X11 display; null elsewhere. */
  async x11Id(): Promise<number | null> {
    return (await this.parts.x11?.id) ?? null;
  }

  /** Resizes by an edge or corner. The opposite one stays fixed, also at the minimum size. */
  async pull({ grip, from, pulled }: Extract<PageMessage, { kind: 'resize' }>): Promise<void> {
    const width = Math.max(this.minimum.width, from.width + grip.x * pulled.x);
    const height = Math.max(this.minimum.height, from.height + grip.y * pulled.y);
    const x = grip.x < 0 ? from.x + from.width - width : from.x;
    const y = grip.y < 0 ? from.y + from.height - height : from.y;
    const isPulling = this.pulling !== null;
    this.pulling = { x, y, width, height };
    if (isPulling) return;
    while (this.pulling) {
      const wanted: Rectangle = this.pulling;
      await this.setBounds(wanted);
      if (this.pulling === wanted) this.pulling = null;
    }
  }

  /** The window is gone. */
  end(): void {
    this.closed = true;
    this.page.end();
    for (const listener of this.closedListeners) listener();
  }

  private async state(): Promise<Protocol.Browser.Bounds> {
    const { browser, targetId } = this.parts;
    return (await browser.send('Browser.getWindowForTarget', { targetId })).bounds;
  }

  private async change(bounds: Protocol.Browser.Bounds): Promise<void> {
    const { browser, targetId } = this.parts;
    const { windowId, bounds: present } = await browser.send('Browser.getWindowForTarget', { targetId });
    if (!bounds.windowState && present.windowState !== 'normal') return;
    await browser.send('Browser.setWindowBounds', { windowId, bounds });
  }
}
