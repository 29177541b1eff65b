import type { KeyboardEvent } from 'react';
import { tabStops } from './tabStops';

/**
 * Moves from the last control of a dialog to the first, and back. Radix does so too, but takes the container of a tab
 * list for the first control, so that Shift+Tab would stick at the tabs.
 */
export function wrapTab(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab' || event.altKey || event.ctrlKey || event.metaKey) return;
  const stops = tabStops(event.currentTarget);
  const [from, to] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
  if (!to || document.activeElement !== from) return;
  event.preventDefault();
  to.focus();
}
