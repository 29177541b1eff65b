import type { Protocol } from 'devtools-protocol';
import type { ProtocolSession } from '../chromium/ProtocolConnection';
import type { DesktopWindow, Displays, Rectangle } from '../Desktop';
import type { ChromiumPage } from './ChromiumPage';

/** A window of the browser that shows one page and nothing else. */
export class ChromiumWindow implements DesktopWindow {
  readonly id: number;
  readonly page: ChromiumPage;
  readonly targetId: string;
  closed = false;
  readonly frameless = false;
  private readonly browser: ProtocolSession;
  private readonly displays: Displays;
  private readonly closedListeners = new Set<() => void>();

  constructor(
    id: number,
    targetId: string,
    page: ChromiumPage,
    browser: ProtocolSession,
    displays: Displays,
  ) {
    this.id = id;
    this.targetId = targetId;
    this.page = page;
    this.browser = browser;
    this.displays = displays;
  }

  async bounds(): Promise<Rectangle> {
    const { left = 0, top = 0, width = 0, height = 0 } = await this.state();
    return { x: left, y: top, width, height };
  }

  async setBounds({ x, y, width, height }: Partial<Rectangle>): Promise<void> {
    await this.change({
      ...(x !== undefined && { left: Math.round(x) }),
      ...(y !== undefined && { top: Math.round(y) }),
      ...(width !== undefined && { width: Math.round(width) }),
      ...(height !== undefined && { height: Math.round(height) }),
    });
  }

  async setMinimumSize(): Promise<void> {}

  async centre(): Promise<void> {
    const { width, height } = await this.bounds();
    const area = await this.displays.workAreaFor(await this.bounds());
    await this.setBounds({
      x: area.x + Math.max(0, (area.width - width) / 2),
      y: area.y + Math.max(0, (area.height - height) / 2),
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
    await this.browser.send('Target.activateTarget', { targetId: this.targetId });
  }

  async close(): Promise<void> {
    await this.browser.send('Target.closeTarget', { targetId: this.targetId });
  }

  onClosed(listener: () => void): () => void {
    this.closedListeners.add(listener);
    return () => this.closedListeners.delete(listener);
  }

  end(): void {
    if (this.closed) return;
    this.closed = true;
    this.page.end();
    for (const listener of this.closedListeners) listener();
  }

  private async state(): Promise<Protocol.Browser.Bounds> {
    return (await this.browser.send('Browser.getWindowForTarget', { targetId: this.targetId })).bounds;
  }

  private async change(bounds: Protocol.Browser.Bounds): Promise<void> {
    const { windowId } = await this.browser.send('Browser.getWindowForTarget', { targetId: this.targetId });
    await this.browser.send('Browser.setWindowBounds', { windowId, bounds });
  }
}
