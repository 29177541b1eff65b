import { useRef } from 'react';

/**
 * For dialogs that no trigger of theirs opens: the focus goes back to where it was, when that is still on the
 * page. Spread the result on the dialog's content.
 */
export function useFocusReturn() {
  const origin = useRef<Element | null>(null);
  return {
    onOpenAutoFocus: () => {
      origin.current = document.activeElement;
    },
    onCloseAutoFocus: (event: Event) => {
      event.preventDefault();
      if (origin.current instanceof HTMLElement && origin.current.isConnected) origin.current.focus();
    },
  };
}
