import { CircleAlert } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { classNames } from './classNames';
import styles from './Field.module.css';
import { Tooltip } from './Tooltip';

export interface FieldFrameProps {
  label: string;
  error?: string;
  /** A hint under the field. */
  note?: string;
  /** A text gives the reason, shown as tooltip. */
  disabled?: boolean | string;
  /** For short forms with a window of their own, such as sign-in. */
  tall?: boolean;
}

/** Attributes that link a control to its label, error and hint. */
interface ControlLinks {
  id: string;
  disabled: boolean;
  'aria-describedby'?: string | undefined;
  'aria-invalid'?: true | undefined;
}

/** The box around one control: the label inside, the error and the hint below. */
export function FieldFrame({
  label,
  error,
  note,
  disabled = false,
  tall = false,
  children,
}: FieldFrameProps & { children: (links: ControlLinks) => ReactNode }) {
  const id = useId();
  const hints = [error && `${id}-error`, note && `${id}-note`].filter(Boolean).join(' ');
  return (
    <div>
      <Tooltip text={typeof disabled === 'string' ? disabled : ''}>
        <div
          className={classNames(
            styles.field,
            error ? styles.bad : '',
            Boolean(disabled) && styles.off,
            tall && styles.tall,
          )}
        >
          <label className={styles.label} htmlFor={id}>
            {label}
          </label>
          {children({
            id,
            disabled: Boolean(disabled),
            'aria-describedby': hints || undefined,
            'aria-invalid': error ? true : undefined,
          })}
        </div>
      </Tooltip>
      {error && (
        <p className={styles.error} id={`${id}-error`}>
          <CircleAlert aria-hidden />
          {error}
        </p>
      )}
      {note && (
        <p className={styles.note} id={`${id}-note`}>
          {note}
        </p>
      )}
    </div>
  );
}
