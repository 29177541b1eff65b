import type { ReactNode } from 'react';
import styles from './PageHeader.module.css';

interface PageHeaderProps {
  title: string;
  subtitle?: string;
  /** For a section of a page: a smaller, second-level heading. */
  compact?: boolean;
  /** Controls on the right. */
  children?: ReactNode;
}

/** The title of a page and the controls that apply to all of it. */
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
