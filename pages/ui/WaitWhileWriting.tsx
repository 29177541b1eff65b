import { type ReactNode, useEffect, useState } from 'react';

/** How long nothing must have been typed in the field that has the focus. */
const PAUSE_MS = 3_000;
/** The click that leaves a field still reaches its button. */
const LEAVE_MS = 500;

const isInField = (): boolean =>
  document.activeElement?.matches('input, textarea, [contenteditable]') ?? false;

interface WaitWhileWritingProps {
  /** An urgent notice doesn't wait. */
  isUrgent?: boolean;
  children: ReactNode;
}

/**
 * Goes around every dialog that opens by itself. It would take the keyboard from a user who is writing, and the next space
 * would close it unread: so it waits until the field is left, or nothing was typed for some seconds.
 */
export function WaitWhileWriting({ isUrgent = false, children }: WaitWhileWritingProps) {
  const [isOpen, setOpen] = useState(() => !isInField());
  const isWaiting = !isOpen && !isUrgent;
  useEffect(() => {
    if (!isWaiting) return;
    let timer: ReturnType<typeof setTimeout>;
    const wait = () => {
      clearTimeout(timer);
      timer = setTimeout(() => setOpen(true), isInField() ? PAUSE_MS : LEAVE_MS);
    };
    const noteInput = (event: Event) => {
      // Choosing among the words that an input method proposes can take long.
      if ((event as InputEvent).isComposing) clearTimeout(timer);
      else wait();
    };
    const listeners = { input: noteInput, compositionend: wait, focusin: wait, focusout: wait };
    for (const [name, listener] of Object.entries(listeners)) document.addEventListener(name, listener);
    wait();
    return () => {
      clearTimeout(timer);
      for (const [name, listener] of Object.entries(listeners)) document.removeEventListener(name, listener);
    };
  }, [isWaiting]);
  return isWaiting ? null : children;
}
