import { type ComponentProps, useId } from 'react';
import styles from './LabeledTextareaField.module.css';

interface LabeledTextareaFieldProps
  extends Omit<ComponentProps<'textarea'>, 'onChange' | 'id' | 'className'> {
  label: string;
  /** A muted word after the label, such as "选填". */
  tag?: string;
  onChange?: (text: string) => void;
}

/** A text area with its label above. */
export function LabeledTextareaField({
  label,
  tag,
  onChange,
  rows = 4,
  ...textarea
}: LabeledTextareaFieldProps) {
  const id = useId();
  return (
    <div className={styles.block}>
      <div className={styles.label}>
        <label htmlFor={id}>{label}</label>
        {tag && <small id={`${id}-tag`}>{tag}</small>}
      </div>
      <textarea
        aria-describedby={tag && `${id}-tag`}
        {...textarea}
        id={id}
        rows={rows}
        className={styles.box}
        onChange={onChange && ((event) => onChange(event.currentTarget.value))}
      />
    </div>
  );
}
