import type { ReactNode } from 'react';
import styles from './ComposerPage.module.css';

interface ComposerPageProps {
  /** What was made: a head, and a grid that scrolls. */
  children: ReactNode;
  /** Names the form for screen readers. */
  label: string;
  /** The parts of the form, one under the other; without a foot, something that fills the column by itself. */
  composer: ReactNode;
  /** The price and the button. They stay in sight while the form scrolls. */
  foot?: ReactNode;
}

/** A page that makes something: results on the left, the form for the next one on the right. */
export function ComposerPage({ children, label, composer, foot }: ComposerPageProps) {
  return (
    <div className={styles.page}>
      <div className={styles.results}>{children}</div>
      <section className={styles.composer} aria-label={label}>
        {foot ? <div className={styles.form}>{composer}</div> : composer}
        {foot && <div className={styles.foot}>{foot}</div>}
      </section>
    </div>
  );
}
