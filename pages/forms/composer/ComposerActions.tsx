/*
 * Lays out the caller's `children` followed by a `PaidButton`, which receives every prop other
 * than `children` unchanged.
 */
import type { ReactNode } from 'react';
import { PaidButton, type PaidButtonProps } from '../price/PaidButton';
import styles from './ComposerActions.module.css';

/** The composer's footer, always in sight. */
export function ComposerActions({ children, ...button }: PaidButtonProps & { children: ReactNode }) {
  return (
    <div className={styles.foot}>
      {children}
      <PaidButton {...button} />
    </div>
  );
}
