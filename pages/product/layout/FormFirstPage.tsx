import type { ComponentProps } from 'react';
import { HiddenHeading } from '../../ui/HiddenHeading';
import styles from './FormFirstPage.module.css';
import type { ProductComposerPage } from './ProductComposerPage';
import shared from './ProductComposerPage.module.css';

/** The form on the left, its button at the foot, and what comes of it on the right. */
export function FormFirstPage({
  title,
  label,
  composer,
  foot,
  children,
}: ComponentProps<typeof ProductComposerPage>) {
  return (
    <div className={styles.page}>
      <HiddenHeading>{title}</HiddenHeading>
      <section className={styles.composer} aria-label={label} data-area="form">
        <div className={styles.form}>{composer}</div>
        <div className={styles.foot}>
          <div className={shared.foot}>{foot}</div>
        </div>
      </section>
      <div className={styles.results} data-area="results">
        {children}
      </div>
    </div>
  );
}
