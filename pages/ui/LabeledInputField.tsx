import type { ComponentProps } from 'react';
import { classNames } from './classNames';
import styles from './Field.module.css';
import { FieldFrame, type FieldFrameProps } from './FieldFrame';

interface LabeledInputFieldProps
  extends FieldFrameProps,
    Omit<ComponentProps<'input'>, 'onChange' | 'disabled' | 'id' | 'size' | 'className'> {
  onChange?: (text: string) => void;
  /** `end` for numbers and paths. */
  align?: 'start' | 'end';
}

/** A text input with its label inside the box. */
export function LabeledInputField({
  label,
  error,
  note,
  disabled,
  tall,
  onChange,
  align = 'start',
  ...input
}: LabeledInputFieldProps) {
  return (
    <FieldFrame label={label} error={error} note={note} disabled={disabled} tall={tall}>
      {(links) => (
        <input
          autoComplete="off"
          {...input}
          {...links}
          className={classNames(styles.control, align === 'end' && styles.end)}
          onChange={onChange && ((event) => onChange(event.currentTarget.value))}
        />
      )}
    </FieldFrame>
  );
}
