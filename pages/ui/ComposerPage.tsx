import type { ReactNode } from 'react';
import styles from './ComposerPage.module.css';

interface ComposerPageProps {
  /** The results: a header and a scrolling grid. */
  children: ReactNode;
  /** Names the form for screen readers. */
  label: string;
  /** The form's sections. Without `foot`, a single element that fills the column. */
  composer: ReactNode;
  /** The price and the submit button, always visible below the form. */
  foot?: ReactNode;
}

/** The layout of a generation page: results on the left, the form on the right. */
export function ComposerPage({ children, label, composer, foot }: ComposerPageProps) {
  return (
    <div className={styles.page}>
      <div className={styles.results} data-area="results">
        {children}
      </div>
      <section className={styles.composer} aria-label={label} data-area="form">
        {foot ? <div className={styles.form}>{composer}</div> : composer}
        {foot && <div className={styles.foot}>{foot}</div>}
      </section>
    </div>
  );
}
