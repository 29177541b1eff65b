const CONTROLS =
  'a[href], button, input:not([type=radio]:not(:checked)), select, textarea, summary, [tabindex="0"]';
const GROUPS = '[role=tablist], [role=toolbar], [role=radiogroup]';

/** The controls in an element that the Tab key stops at, in order. */
export const tabStops = (element: Element): HTMLElement[] =>
  [...element.querySelectorAll<HTMLElement>(CONTROLS)]
    .filter(
      (control) =>
        control.tabIndex >= 0 &&
        !control.matches(':disabled') &&
        control.checkVisibility({ visibilityProperty: true }),
    )
    .flatMap((control) => (control.matches(GROUPS) ? stopInGroup(control) : control));

/** A group passes the focus on to its chosen button, which is a stop of its own once it had the focus. */
function stopInGroup(group: HTMLElement): HTMLElement[] {
  const buttons = [...group.querySelectorAll<HTMLElement>('button:not(:disabled)')];
  if (buttons.some(({ tabIndex }) => tabIndex >= 0)) return [];
  const chosen = buttons.find((button) => button.matches('[aria-checked=true], [aria-selected=true]'));
  return chosen ? [chosen] : buttons.slice(0, 1);
}
