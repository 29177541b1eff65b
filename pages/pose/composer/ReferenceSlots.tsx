import { Plus, X } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { classNames } from '../../ui/classNames';
import { IconButton } from '../../ui/IconButton';
import { Picture } from '../../ui/Picture';
import { useFileDrop } from '../../ui/useFileDrop';
import styles from './ReferenceSlots.module.css';

/** The row of equal squares at the head of a composer. */
export function ReferenceSlots({ label, children }: { label: string; children: ReactNode }) {
  return (
    <section className={styles.slots} aria-label={label}>
      {children}
    </section>
  );
}

interface ReferenceSlotProps {
  caption: string;
  /** The button's accessible name. */
  label: string;
  /** The line below the square. */
  note: string;
  picture?: { src: string; alt: string; title?: string };
  disabled: boolean;
  /** Its `data-field`. */
  field?: string;
  onPress: () => void;
  /** Gets what is dropped or pasted on it. */
  onFiles?: (files: File[]) => void;
  remove?: { label: string; onPress: () => void };
}

export function ReferenceSlot({
  caption,
  label,
  note,
  picture,
  disabled,
  field,
  onPress,
  onFiles,
  remove,
}: ReferenceSlotProps) {
  const noteId = useId();
  const drop = useFileDrop((files) => onFiles?.(files), disabled || !onFiles);
  return (
    <div className={classNames(styles.slot, drop.over && styles.over)} data-field={field} {...drop.target}>
      <b>{caption}</b>
      <button
        type="button"
        className={styles.press}
        aria-label={label}
        aria-describedby={noteId}
        aria-disabled={disabled || undefined}
        title={picture?.title}
        onClick={disabled ? undefined : onPress}
      >
        {picture ? (
          <Picture className={styles.square} src={picture.src} alt={picture.alt} lazy />
        ) : (
          <span className={styles.empty}>
            <Plus aria-hidden />
          </span>
        )}
      </button>
      <span id={noteId}>{note}</span>
      {remove && (
        <IconButton
          className={styles.remove}
          icon={X}
          size="small"
          look="plain"
          label={remove.label}
          disabled={disabled}
          onClick={remove.onPress}
        />
      )}
    </div>
  );
}
