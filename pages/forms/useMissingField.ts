import { useEffect, useRef, useState } from 'react';

/** What the user still has to fill in before a press. */
export interface Missing {
  text: string;
  /** The `data-field` of the control, or of an element around it. */
  field?: string;
}

const CONTROLS =
  'button, input:not([type=file]), textarea, select, [contenteditable=true], [role=combobox], [role=textbox]';

/** Pages stay mounted, so the field is looked for in the button's own page or dialog. */
function controlOf(button: Element, field: string): HTMLElement | null {
  const page = button.closest('[role=dialog], main > *') ?? document.body;
  const place = page.querySelector<HTMLElement>(`[data-field="${field}"]`);
  return place?.matches(CONTROLS) ? place : (place?.querySelector<HTMLElement>(CONTROLS) ?? null);
}

/**
 * Answers a press that comes too early: `tell()` moves the focus to the missing field and marks it until it is filled
 * in, and `told` is to be shown. It does nothing, and returns false, when nothing is missing.
 */
export function useMissingField(missing: Missing | undefined) {
  const button = useRef<HTMLButtonElement>(null);
  const [toldText, setToldText] = useState('');
  const told = missing?.text === toldText ? missing : undefined;
  // Once it is filled in, only another press tells it again.
  if (toldText && !told) setToldText('');
  const field = told?.field;
  useEffect(() => {
    const control = field && button.current && controlOf(button.current, field);
    if (!control) return;
    control.setAttribute('aria-invalid', 'true');
    return () => control.removeAttribute('aria-invalid');
  }, [field]);

  function tell(): boolean {
    if (!missing) return false;
    setToldText(missing.text);
    const control = missing.field && button.current ? controlOf(button.current, missing.field) : null;
    for (let fold = control?.closest('details'); fold; fold = fold.parentElement?.closest('details'))
      fold.open = true;
    control?.focus();
    return true;
  }
  return { button, told, tell };
}
