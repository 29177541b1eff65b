import type { DesktopWindow, Displays, Rectangle } from '../../../desktop/Desktop';
import { clampMacWindowToWorkArea, macWindowLayout } from './macWindowBounds';
import { type WindowMode, windowLayouts } from './windowLayouts';

type Size = Pick<Rectangle, 'width' | 'height'>;

/** Sizes one window: by its mode, and on macOS also by the display that it lies on. */
export class WindowSizing {
  readonly #window: DesktopWindow;
  readonly #displays: Displays;
  readonly #mac: boolean;
  #minimum: Size;
  #reconcileScheduled = false;

  constructor(window: DesktopWindow, displays: Displays, mac: boolean, minimum: Size) {
    this.#window = window;
    this.#displays = displays;
    this.#mac = mac;
    this.#minimum = minimum;
  }

  async setWindowMode(mode: WindowMode): Promise<void> {
    const window = this.#window;
    if (!this.#mac) {
      const layout = windowLayouts.others[mode];
      const bounds = await window.bounds();
      const area = await this.#displays.workAreaFor(bounds);
      // Parts of a larger window would lie beyond the edge of a small screen.
      const size = within(area, layout.size);
      const minimum = within(area, layout.minimum);
      // Window managers enforce a new minimum at once: set first, it would make growing two steps.
      const grows = size.width > bounds.width;
      if (grows) await window.centre(size);
      await this.#setMinimum(minimum.width, minimum.height);
      if (!grows) await window.centre(size);
      return;
    }
    const workArea = await this.#displays.workAreaFor(await window.bounds());
    const { bounds, minWidth, minHeight } = macWindowLayout(mode, workArea);
    if (await window.isMaximized()) await window.restore();
    await this.#setMinimum(minWidth, minHeight);
    await window.setBounds(bounds);
  }

  /** Keeps the window on screen when displays change or are removed. */
  installMacWindowReconcile(): void {
    const stop = this.#displays.onChanged(() => {
      if (this.#reconcileScheduled || this.#window.closed) return;
      this.#reconcileScheduled = true;
      setImmediate(() => {
        this.#reconcileScheduled = false;
        // The window may close meanwhile; then there is nothing left to keep in place.
        if (!this.#window.closed) this.reconcileMacWindowBounds().catch(() => {});
      });
    });
    this.#window.onClosed(stop);
  }

  async reconcileMacWindowBounds(): Promise<void> {
    const current = await this.#window.bounds();
    const workArea = await this.#displays.workAreaFor(current);
    const { width: minWidth, height: minHeight } = this.#minimum;
    const next = clampMacWindowToWorkArea({ bounds: current, minWidth, minHeight }, workArea);
    if (next.minWidth !== minWidth || next.minHeight !== minHeight) {
      await this.#setMinimum(next.minWidth, next.minHeight);
    }
    if (await this.#window.isMaximized()) return;
    const moved = (['x', 'y', 'width', 'height'] as const).some(
      (side) => next.bounds[side] !== current[side],
    );
    if (moved) await this.#window.setBounds(next.bounds);
  }

  async #setMinimum(width: number, height: number): Promise<void> {
    this.#minimum = { width, height };
    await this.#window.setMinimumSize(width, height);
  }
}

const within = (area: Size, size: Size): Size => ({
  width: Math.min(size.width, area.width),
  height: Math.min(size.height, area.height),
});
