import { Eye, EyeOff } from 'lucide-react';
import { type ComponentProps, useState } from 'react';
import styles from './PasswordInput.module.css';

interface PasswordInputProps extends Omit<ComponentProps<'input'>, 'type' | 'onChange'> {
  onChange?: (text: string) => void;
}

/**
 * A password input with a button that shows the text. `data-secret` keeps its value out of saved templates, also while
 * it is shown.
 */
export function PasswordInput({
  autoComplete = 'current-password',
  disabled = false,
  onChange,
  ...input
}: PasswordInputProps) {
  const [shown, setShown] = useState(false);
  const Icon = shown ? EyeOff : Eye;
  return (
    <>
      <input
        {...input}
        type={shown ? 'text' : 'password'}
        autoComplete={autoComplete}
        disabled={disabled}
        data-secret="true"
        spellCheck={false}
        onChange={onChange && ((event) => onChange(event.currentTarget.value))}
      />
      <button
        type="button"
        className={styles.toggle}
        disabled={disabled}
        aria-label={shown ? '隐藏密码' : '显示密码'}
        onClick={() => setShown(!shown)}
      >
        <Icon aria-hidden />
      </button>
    </>
  );
}
