import type { ReactNode } from 'react';
import styles from './SectionHeader.module.css';

interface SectionHeaderProps {
  title: string;
  subtitle?: string;
  right?: ReactNode;
}

/** The title row of a section. It wraps when narrow. */
export function SectionHeader({ title, subtitle, right }: SectionHeaderProps) {
  return (
    <div className={styles.header}>
      <div className={styles.words}>
        <h2>{title}</h2>
        {subtitle && <p>{subtitle}</p>}
      </div>
      {right}
    </div>
  );
}
