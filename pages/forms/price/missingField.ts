import { useEffect } from 'react';

/** What the user still has to fill in before the press. */
export interface Missing {
  text: string;
  /** The `data-field` of the control, or of an element around it. */
  field?: string;
}

const CONTROLS =
  'button, input:not([type=file]), textarea, select, [contenteditable=true], [role=combobox], [role=textbox]';

/** Pages stay mounted, so the field is looked for in the button's own page. */
function controlOf(button: Element, field: string): HTMLElement | null {
  const page = button.closest('main > *') ?? document.body;
  const place = page.querySelector<HTMLElement>(`[data-field="${field}"]`);
  return place?.matches(CONTROLS) ? place : (place?.querySelector<HTMLElement>(CONTROLS) ?? null);
}

/** Marks the field that a press has found empty, until it is filled in. */
export function useMissingMark(button: { current: Element | null }, missing: Missing | undefined): void {
  const field = missing?.field;
  useEffect(() => {
    const control = field && button.current && controlOf(button.current, field);
    if (!control) return;
    control.setAttribute('aria-invalid', 'true');
    return () => control.removeAttribute('aria-invalid');
  }, [button, field]);
}

/** Moves the focus to the field, and opens the folds around it. */
export function focusMissing(button: Element, { field }: Missing): void {
  const control = field ? controlOf(button, field) : null;
  for (let fold = control?.closest('details'); fold; fold = fold.parentElement?.closest('details'))
    fold.open = true;
  control?.focus();
}
