import type { ReactNode } from 'react';
import styles from './HiddenHeading.module.css';

/** A heading for screen readers only, where the layout shows no title. */
export function HiddenHeading({ level = 1, children }: { level?: 1 | 2; children: ReactNode }) {
  const Heading = level === 1 ? 'h1' : 'h2';
  return <Heading className={styles.hidden}>{children}</Heading>;
}
