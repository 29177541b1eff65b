import type { ComponentProps, ReactNode } from 'react';
import styles from './Checkbox.module.css';

interface CheckboxProps
  extends Omit<ComponentProps<'input'>, 'type' | 'onChange' | 'className' | 'children'> {
  children: ReactNode;
  onChange?: (checked: boolean) => void;
}

export function Checkbox({ children, onChange, ...input }: CheckboxProps) {
  return (
    <label className={styles.check}>
      <input
        {...input}
        type="checkbox"
        onChange={onChange && ((event) => onChange(event.currentTarget.checked))}
      />
      {children}
    </label>
  );
}
