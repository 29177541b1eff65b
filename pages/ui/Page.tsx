import type { ReactNode } from 'react';
import { classNames } from './classNames';
import styles from './Page.module.css';

/** A scrolling page with the standard padding. */
export function Page({ className, children }: { className?: string; children: ReactNode }) {
  return <div className={classNames(styles.page, className)}>{children}</div>;
}
