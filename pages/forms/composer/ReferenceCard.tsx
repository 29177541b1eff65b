import type { ReactNode } from 'react';
import { classNames } from '../../ui/classNames';
import { useFileDrop } from '../../ui/useFileDrop';
import styles from './ReferenceCard.module.css';

interface ReferenceCardProps {
  title: string;
  /** Such as "3/9". */
  count: string;
  note?: string;
  onFiles: (files: File[]) => void;
  disabled: boolean;
  children: ReactNode;
}

/** The pictures of a composer under their title. It takes files by drop and by paste. */
export function ReferenceCard({ title, count, note, onFiles, disabled, children }: ReferenceCardProps) {
  const drop = useFileDrop(onFiles, disabled);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is laid out by rules of its own
    <div
      role="group"
      aria-label={title}
      className={classNames(styles.card, drop.over && styles.over)}
      {...drop.target}
    >
      <h3 className={styles.head}>
        {title} <small>{count}</small>
      </h3>
      {children}
      {note && <p className={styles.note}>{note}</p>}
    </div>
  );
}
