import type { ComponentProps } from 'react';
import { ComposerPage } from '../../ui/ComposerPage';
import { HiddenHeading } from '../../ui/HiddenHeading';
import styles from './ProductComposerPage.module.css';

/** A `ComposerPage` whose title only screen readers announce, and whose foot is a column. */
export function ProductComposerPage(props: ComponentProps<typeof ComposerPage> & { title: string }) {
  const { title, label, composer, foot, children } = props;
  return (
    <ComposerPage label={label} composer={composer} foot={<div className={styles.foot}>{foot}</div>}>
      <HiddenHeading>{title}</HiddenHeading>
      {children}
    </ComposerPage>
  );
}
