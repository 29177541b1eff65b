import { type ClipboardEvent, type DragEvent, useState } from 'react';
import { droppedFiles } from './acceptedImageFiles';

/**
 * Spreadsheets copy their cells as a picture, too. A text field takes the text alone. A copied file can bring its name as
 * a text.
 */
export const isTextForField = ({
  target,
  clipboardData,
}: Pick<globalThis.ClipboardEvent, 'target' | 'clipboardData'>): boolean =>
  target instanceof Element &&
  target.closest('input, textarea, [contenteditable]') !== null &&
  ['text/plain', 'text/html'].every((type) => clipboardData?.getData(type).trim());

/** Handlers that let an element accept dropped and pasted files. `over` is true while files are dragged over it. */
export function useFileDrop(onFiles: (files: File[]) => void, disabled = false) {
  const [over, setOver] = useState(false);
  const hover = (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = disabled ? 'none' : 'copy';
    setOver(!disabled);
  };
  const take = (event: DragEvent | ClipboardEvent, list: FileList) => {
    setOver(false);
    const files = droppedFiles(list);
    if (files.length === 0) return;
    event.preventDefault();
    if (!disabled) onFiles(files);
  };
  return {
    over,
    target: {
      onDragEnter: hover,
      onDragOver: hover,
      onDragLeave: (event: DragEvent) => {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false);
      },
      onDrop: (event: DragEvent) => take(event, event.dataTransfer.files),
      onPaste: (event: ClipboardEvent) => isTextForField(event) || take(event, event.clipboardData.files),
    },
  };
}
