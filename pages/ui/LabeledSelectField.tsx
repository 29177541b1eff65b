import type { ComponentProps } from 'react';
import { classNames } from './classNames';
import field from './Field.module.css';
import { FieldFrame, type FieldFrameProps } from './FieldFrame';
import styles from './Select.module.css';
import type { SelectOption } from './selectOptions';

interface LabeledSelectFieldProps
  extends FieldFrameProps,
    Omit<ComponentProps<'select'>, 'onChange' | 'disabled' | 'id' | 'size' | 'className'> {
  options: readonly SelectOption[];
  onChange?: (value: string) => void;
}

/** A native `select` with its label inside the box. */
export function LabeledSelectField({
  label,
  error,
  note,
  disabled,
  tall,
  options,
  onChange,
  ...select
}: LabeledSelectFieldProps) {
  return (
    <FieldFrame label={label} error={error} note={note} disabled={disabled} tall={tall}>
      {(links) => (
        <select
          {...select}
          {...links}
          className={classNames(field.control, styles.select)}
          onChange={onChange && ((event) => onChange(event.currentTarget.value))}
        >
          {options.map((option) => (
            <option key={option.value} value={option.value} disabled={option.disabled}>
              {option.label}
            </option>
          ))}
        </select>
      )}
    </FieldFrame>
  );
}
