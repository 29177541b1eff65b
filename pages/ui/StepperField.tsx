import { Minus, Plus } from 'lucide-react';
import { classNames } from './classNames';
import { FieldFrame, type FieldFrameProps } from './FieldFrame';
import select from './Select.module.css';
import styles from './StepperField.module.css';
import type { SelectOption } from './selectOptions';

interface StepperFieldProps extends FieldFrameProps {
  options: readonly SelectOption[];
  value: string;
  onChange: (value: string) => void;
}

const isOffered = ({ disabled }: SelectOption): boolean => !disabled;

/** A small number, chosen with the buttons or from the list. */
export function StepperField({ options, value, onChange, ...frame }: StepperFieldProps) {
  const position = options.findIndex((option) => option.value === value);
  const [before, after] =
    position < 0
      ? []
      : [options.slice(0, position).findLast(isOffered), options.slice(position + 1).find(isOffered)];
  const step = (icon: typeof Minus, words: string, target: SelectOption | undefined) => {
    const Icon = icon;
    return (
      <button
        type="button"
        className={styles.step}
        // Not `disabled`, so that the button keeps the focus at the end of the range.
        aria-disabled={!target || Boolean(frame.disabled) || undefined}
        aria-label={`${words}${frame.label}`}
        onClick={() => target && !frame.disabled && onChange(target.value)}
      >
        <Icon aria-hidden />
      </button>
    );
  };
  return (
    <FieldFrame {...frame}>
      {(links) => (
        <span className={styles.steps}>
          {step(Minus, '减少', before)}
          <select
            {...links}
            value={value}
            className={classNames(select.select, styles.value)}
            onChange={(event) => onChange(event.currentTarget.value)}
          >
            {options.map((option) => (
              <option key={option.value} value={option.value} disabled={option.disabled}>
                {option.label}
              </option>
            ))}
          </select>
          {step(Plus, '增加', after)}
        </span>
      )}
    </FieldFrame>
  );
}
