import type { Line } from './openHostChannel';

/** Reports window and screen changes that only the page can observe. */
export function reportWindow(line: Line): void {
  addEventListener('focus', () => line.tell({ kind: 'focus', focused: true }));
  addEventListener('blur', () => line.tell({ kind: 'focus', focused: false }));
  if (document.hasFocus()) line.tell({ kind: 'focus', focused: true });
  // Also fired when a screen comes or goes, as far as the browser lets a page know.
  (screen as Screen & EventTarget).addEventListener('change', () => line.tell({ kind: 'screens-changed' }));
}
