import type { ComponentProps } from 'react';
import styles from './Field.module.css';
import { FieldFrame, type FieldFrameProps } from './FieldFrame';
import { PasswordInput } from './PasswordInput';

/** A password input with its label inside the box. */
export function PasswordField({
  label,
  error,
  note,
  disabled,
  tall,
  ...input
}: FieldFrameProps & Omit<ComponentProps<typeof PasswordInput>, 'disabled' | 'id' | 'className'>) {
  return (
    <FieldFrame label={label} error={error} note={note} disabled={disabled} tall={tall}>
      {(links) => <PasswordInput {...input} {...links} className={styles.control} />}
    </FieldFrame>
  );
}
