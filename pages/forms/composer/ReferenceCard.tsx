import type { ReactNode } from 'react';
import { classNames } from '../../ui/classNames';
import styles from './ReferenceCard.module.css';

interface ReferenceCardProps {
  title: string;
  /** Such as "3/9". */
  count: string;
  /** Files are being dragged over the composer. */
  over: boolean;
  children: ReactNode;
}

/** The pictures of a composer under their title. */
export function ReferenceCard({ title, count, over, children }: ReferenceCardProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is laid out by rules of its own
    <div
      role="group"
      aria-label={title}
      data-field="images"
      className={classNames(styles.card, over && styles.over)}
    >
      <h3 className={styles.head}>
        {title} <small>{count}</small>
      </h3>
      {children}
    </div>
  );
}
