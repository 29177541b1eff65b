import type { ReactNode } from 'react';
import styles from './PageHeader.module.css';

interface PageHeaderProps {
  title: string;
  subtitle?: string;
  /** For a part of a page: smaller, as the second heading. */
  compact?: boolean;
  /** Controls at the right. */
  children?: ReactNode;
}

/** The head of a page: what it is, and what can be done with all of it. */
export function PageHeader({ title, subtitle, compact = false, children }: PageHeaderProps) {
  const Heading = compact ? 'h2' : 'h1';
  return (
    <header className={styles.header}>
      <div className={styles.words}>
        <Heading>{title}</Heading>
        {subtitle && <p>{subtitle}</p>}
      </div>
      {children}
    </header>
  );
}
