/*
 * Draws a menu over the page and reports the chosen entry by its index. A listener remembers where
 * the last `contextmenu` event happened, and `show` places the menu there. Each `show` first
 * closes the menu before it, then replaces `close` with a function that removes the new element
 * and its window listeners, so at most one menu is open.
 */
import type { MenuEntry } from '../calls/messages';

const style = `
  :host { all: initial; position: fixed; inset: 0; border: 0; padding: 0; background: none;
    width: 100vw; height: 100vh; overflow: hidden; }
  [role=menu] { position: absolute; box-sizing: border-box; min-width: 160px; padding: 4px; border-radius: 8px;
    background: #fff; color: #1d1d1f; border: 1px solid #0000001f; box-shadow: 0 8px 24px #0003;
    font: 13px/1.4 system-ui, sans-serif; user-select: none; cursor: default; }
  [role=menuitem] { padding: 6px 12px; border-radius: 5px; white-space: nowrap; }
  [role=menuitem][aria-disabled=true] { color: #a1a1a6; }
  .marked { background: #0000000f; }
`;

/** A context menu drawn in the page, since the browser offers no API for native menus. */
export class PageMenu {
  /**
   * Does nothing while no menu is open, so it can be called at any time.
   */
  private close = () => {};
  private at = { x: 0, y: 0 };

  constructor() {
    addEventListener(
      'contextmenu',
      ({ clientX, clientY }) => {
        this.at = { x: clientX, y: clientY };
      },
      true,
    );
  }

  show(items: MenuEntry[], pick: (index: number) => void): void {
    this.close();
    const host = document.createElement('div');
    const menu = document.createElement('div');
    menu.role = 'menu';
    const entries = items.map(({ label, enabled }, index) => {
      const entry = document.createElement('div');
      entry.role = 'menuitem';
      entry.textContent = label;
      entry.ariaDisabled = String(!enabled);
      entry.onpointermove = () => mark(index);
      entry.onpointerup = () => choose(index);
      return entry;
    });
    // An index into `items`, or -1 while no entry is marked. A disabled entry is never marked.
    let marked = -1;
    const mark = (index: number) => {
      marked = items[index]?.enabled ? index : -1;
      for (const [at, entry] of entries.entries()) entry.className = at === marked ? 'marked' : '';
    };
    const choose = (index: number) => {
      if (!items[index]?.enabled) return;
      // Closing comes first, so a menu that `pick` opens is not closed again here.
      this.close();
      pick(index);
    };
    const step = (by: number) => {
      // Lists the indexes in the order to try, wrapping at the ends; `mark` then gets the first
      // enabled one. With three entries and 0 marked, down gives 1, 2, 0 and up gives 2, 1, 0.
      // Adding twice the length keeps the remainder from going negative.
      const order = items.map((_, index) => (marked + by * (index + 1) + 2 * items.length) % items.length);
      mark(order.find((index) => items[index]?.enabled) ?? -1);
    };
    // The page keeps its focus and selection, and doesn't receive the menu's events.
    const keys = (event: KeyboardEvent) => {
      event.preventDefault();
      event.stopImmediatePropagation();
      if (event.key === 'Escape') this.close();
      if (event.key === 'ArrowDown') step(1);
      if (event.key === 'ArrowUp') step(-1);
      // With nothing marked, `choose(-1)` finds no item and the menu stays open.
      if (event.key === 'Enter') choose(marked);
    };
    // A click outside closes the menu.
    menu.onpointerdown = (event) => event.stopPropagation();
    host.onpointerdown = () => this.close();
    host.onmousedown = (event) => event.preventDefault();

    const sheet = document.createElement('style');
    sheet.textContent = style;
    menu.append(...entries);
    host.attachShadow({ mode: 'closed' }).append(sheet, menu);
    host.popover = 'manual';
    document.documentElement.append(host);
    host.showPopover();
    // The size can be measured only once the popover is shown. In a window 800 wide, a menu 200
    // wide opened at 700 moves to 600; a menu wider than the window starts at 0.
    menu.style.left = `${Math.max(0, Math.min(this.at.x, innerWidth - menu.offsetWidth))}px`;
    menu.style.top = `${Math.max(0, Math.min(this.at.y, innerHeight - menu.offsetHeight))}px`;

    // Kept in a constant because removing a listener needs the same function that was added.
    const close = () => this.close();
    addEventListener('keydown', keys, true);
    addEventListener('blur', close);
    addEventListener('resize', close);
    this.close = () => {
      host.remove();
      removeEventListener('keydown', keys, true);
      removeEventListener('blur', close);
      removeEventListener('resize', close);
      this.close = () => {};
    };
  }
}
