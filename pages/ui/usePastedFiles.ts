import { type RefObject, useEffect, useEffectEvent } from 'react';
import { droppedFiles } from './acceptedImageFiles';
import { DIALOGS } from './isDialogOpen';

/** Where a paste is meant for something else. */
const ELSEWHERE = `input, textarea, [contenteditable], ${DIALOGS}`;

/** Gives pictures pasted while nothing has the focus to this part of the visible page. */
export function usePastedFiles(
  place: RefObject<HTMLElement | null>,
  onFiles: (files: File[]) => void,
  enabled = true,
): void {
  const take = useEffectEvent((event: ClipboardEvent) => {
    const { defaultPrevented, target, clipboardData } = event;
    if (defaultPrevented || (target instanceof Element && target.closest(ELSEWHERE))) return;
    const files = droppedFiles(clipboardData?.files);
    // Other pages stay in the document while they are not shown.
    if (files.length === 0 || !place.current?.checkVisibility()) return;
    event.preventDefault();
    onFiles(files);
  });
  useEffect(() => {
    if (!enabled) return undefined;
    const listener = (event: ClipboardEvent) => take(event);
    document.addEventListener('paste', listener);
    return () => document.removeEventListener('paste', listener);
  }, [enabled]);
}
