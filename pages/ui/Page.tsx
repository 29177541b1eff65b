import type { ReactNode } from 'react';
import { classNames } from './classNames';
import styles from './Page.module.css';

/** A page of its own width, with the distance to the window's edges that all pages keep. */
export function Page({ className, children }: { className?: string; children: ReactNode }) {
  return <div className={classNames(styles.page, className)}>{children}</div>;
}
