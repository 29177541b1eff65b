import { X } from 'lucide-react';
import type { MouseEvent } from 'react';
import { onFirstClick } from './onFirstClick';
import styles from './RemoveTileButton.module.css';
import { ToolbarItem } from './Toolbar';

/** Keyed by identity: two files can have the same name, size and date. */
const keys = new WeakMap<File, number>();
let lastKey = 0;

/** The React key of a file's tile. */
export function fileTileKey(file: File): number {
  const key = keys.get(file) ?? ++lastKey;
  keys.set(file, key);
  return key;
}

/** Moves focus to the next tile when one is removed with the keyboard. */
function leaveTile({ currentTarget }: MouseEvent): void {
  const tile = currentTarget.closest('li, figure');
  const next = tile?.nextElementSibling ?? tile?.previousElementSibling;
  next?.querySelector('button')?.focus({ preventScroll: true });
}

/** In the corner of a photo, which is a list item or a figure within a `Toolbar`. */
export function RemoveTileButton({ label, onRemove }: { label: string; onRemove: () => void }) {
  return (
    <ToolbarItem>
      <button
        type="button"
        className={styles.remove}
        aria-label={label}
        onClick={onFirstClick((event) => {
          leaveTile(event);
          onRemove();
        })}
      >
        <X aria-hidden />
      </button>
    </ToolbarItem>
  );
}
