import type { Displays, Rectangle } from '../Desktop';
import type { ChromiumPage } from './ChromiumPage';

interface Screen extends Rectangle {
  primary: boolean;
}

/** A page sees every screen once it may; before that, and in a blank page, only its own. */
const readScreens = `(async () => {
  const area = (screen) => ({
    x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight,
    primary: screen.isPrimary ?? true,
  });
  try { return (await getScreenDetails()).screens.map(area); } catch { return [area(screen)]; }
})()`;

/** The screens as the browser's pages see them. */
export class ChromiumDisplays implements Displays {
  private readonly anyPage: () => Promise<ChromiumPage>;
  private readonly listeners = new Set<() => void>();

  constructor(anyPage: () => Promise<ChromiumPage>) {
    this.anyPage = anyPage;
  }

  async primaryWorkArea(): Promise<Rectangle> {
    const screens = await this.screens();
    const { primary, ...area } = screens.find((screen) => screen.primary) ?? (screens[0] as Screen);
    return area;
  }

  async workAreaFor(bounds: Rectangle): Promise<Rectangle> {
    const areas = (await this.screens()).map(({ primary, ...area }) => area);
    return areas.reduce((best, area) => (shared(area, bounds) > shared(best, bounds) ? area : best));
  }

  onChanged(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Called when a page reports that a screen was added, removed or changed. */
  announceChange(): void {
    for (const listener of this.listeners) listener();
  }

  private async screens(): Promise<Screen[]> {
    return (await this.anyPage()).evaluate(readScreens);
  }
}

/** The overlap of two rectangles; negative for their distance. */
function shared(one: Rectangle, other: Rectangle): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x);
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  return width > 0 && height > 0 ? width * height : Math.min(width, 0) + Math.min(height, 0);
}
