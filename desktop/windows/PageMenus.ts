/*
 * Keeps the context menu and the application entries on this side, while the page gets only
 * labels, states and accelerators. The page answers with numbers, which are looked up here to run
 * the matching function.
 */
import type { DesktopWindow, MenuItem, Menus } from '../Desktop';
import type { ChromiumWindow } from './ChromiumWindow';

interface ApplicationEntry {
  label: string;
  accelerator: string;
  run: () => void;
}

/** Menus that the pages draw. */
export class PageMenus implements Menus {
  private readonly entries: ApplicationEntry[] = [];
  private readonly frontWindow: () => DesktopWindow | null;
  private shown: { id: number; items: MenuItem[] } = { id: 0, items: [] };

  constructor(frontWindow: () => DesktopWindow | null) {
    this.frontWindow = frontWindow;
  }

  async showContextMenu(items: MenuItem[], owner: DesktopWindow | null): Promise<void> {
    const window = (owner ?? this.frontWindow()) as ChromiumWindow | null;
    const context = window?.page.frames.topContext();
    if (!window || context === undefined) throw new Error('There is no window for the menu');
    this.shown = { id: this.shown.id + 1, items };
    // Functions can't be sent as JSON. Disabled items stay in the list, so positions in the page
    // match those in `items`.
    const drawn = items.map(({ label, enabled = true }) => ({ label, enabled }));
    window.page.tell(context, `menu(${this.shown.id},${JSON.stringify(drawn)})`);
  }

  picked(menu: number, entry: number): void {
    // A late pick from menu 3 is ignored once menu 4 is shown.
    if (menu !== this.shown.id) return;
    const item = this.shown.items[entry];
    if (item?.enabled ?? true) item?.run();
  }

  /** Works in the windows that are opened from now on. */
  addApplicationEntry(entry: ApplicationEntry): void {
    this.entries.push(entry);
  }

  /**
   * The order matters: `pressed` takes an index into this list.
   */
  keys(): string[] {
    return this.entries.map(({ accelerator }) => accelerator);
  }

  pressed(key: number): void {
    this.entries[key]?.run();
  }
}
