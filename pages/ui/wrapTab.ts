import type { KeyboardEvent } from 'react';

const CONTROLS =
  'a[href], button, input:not([type=radio]:not(:checked)), select, textarea, summary, [tabindex="0"]';
/** They pass the focus on to one of their buttons. */
const GROUPS = '[role=tablist], [role=toolbar], [role=radiogroup]';

/**
 * Moves from the last control of a dialog to the first, and back. Radix does so too, but takes the container of a tab
 * list for the first control, so that Shift+Tab would stick at the tabs.
 */
export function wrapTab(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab' || event.altKey || event.ctrlKey || event.metaKey) return;
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(CONTROLS)].filter(
    (control) =>
      control.tabIndex >= 0 &&
      !control.matches(`:disabled, ${GROUPS}`) &&
      control.checkVisibility({ visibilityProperty: true }),
  );
  const [from, to] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
  if (!to || document.activeElement !== from) return;
  event.preventDefault();
  to.focus();
}
