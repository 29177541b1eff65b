const CONTROLS =
  'a[href], button, input:not([type=radio]:not(:checked)), select, textarea, summary, [tabindex="0"]';
/** They pass the focus on to one of their buttons. */
const GROUPS = '[role=tablist], [role=toolbar], [role=radiogroup]';

/** The controls in an element that the Tab key stops at, in order. */
export const tabStops = (element: Element): HTMLElement[] =>
  [...element.querySelectorAll<HTMLElement>(CONTROLS)].filter(
    (control) =>
      control.tabIndex >= 0 &&
      !control.matches(`:disabled, ${GROUPS}`) &&
      control.checkVisibility({ visibilityProperty: true }),
  );
