import type { SyntheticEvent } from 'react';

/** Whether an element is a field or editable content. */
export function isEditableTarget(target: EventTarget | null): boolean {
  return (
    target instanceof HTMLElement &&
    (target.isContentEditable || target.closest('input, textarea, select') !== null)
  );
}

const blockOutsideEditable = (event: SyntheticEvent | Event): void => {
  if (!isEditableTarget(event.target)) event.preventDefault();
};

/** Copying works only in editable fields; pages offer copy buttons for everything else. */
export const blockCopyOutsideEditable = blockOutsideEditable;
export const blockContextMenuOutsideEditable = blockOutsideEditable;
