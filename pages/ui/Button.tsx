import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, MouseEvent } from 'react';
import styles from './Button.module.css';
import { classNames } from './classNames';
import { Ring } from './Ring';
import { Tooltip, type TooltipSide } from './Tooltip';

export interface ButtonProps extends Omit<ComponentProps<'button'>, 'disabled'> {
  /** At most one strong button in a view. */
  look?: 'strong' | 'plain' | 'quiet';
  size?: 'small' | 'medium' | 'large';
  /** For actions that can't be undone. */
  danger?: boolean;
  icon?: LucideIcon;
  /** A text gives the reason, shown as tooltip. */
  disabled?: boolean | string;
  busy?: boolean;
  /** Shown beside the spinner while busy. The button reserves the width of the longer text. */
  busyText?: string;
  wide?: boolean;
  tooltip?: string;
  tooltipSide?: TooltipSide;
}

/**
 * A disabled or busy button uses `aria-disabled`, so that it keeps the keyboard focus and can show the reason.
 */
export function Button({
  look = 'plain',
  size = 'medium',
  danger = false,
  icon: Icon,
  disabled = false,
  busy = false,
  busyText,
  wide = false,
  tooltip = '',
  tooltipSide,
  className,
  onClick,
  children,
  type = 'button',
  ...rest
}: ButtonProps) {
  const off = Boolean(disabled) || busy;
  const press = (event: MouseEvent<HTMLButtonElement>) => {
    // Also prevents Enter in a field from submitting the form.
    if (off) event.preventDefault();
    else onClick?.(event);
  };
  return (
    <Tooltip text={typeof disabled === 'string' ? disabled || tooltip : tooltip} side={tooltipSide}>
      <button
        {...rest}
        type={type}
        aria-disabled={off || undefined}
        aria-busy={busy || undefined}
        onClick={press}
        className={classNames(
          styles.button,
          styles[look],
          styles[size],
          danger && styles.danger,
          wide && styles.wide,
          !children && styles.square,
          Boolean(disabled) && !busy && styles.off,
          className,
        )}
      >
        <span className={classNames(styles.face, busy && (busyText ? styles.hidden : styles.transparent))}>
          {Icon && <Icon className={styles.icon} aria-hidden />}
          {children}
        </span>
        {(busy || busyText) && (
          <span className={classNames(styles.face, !busy && styles.hidden)}>
            <Ring />
            {busyText}
          </span>
        )}
      </button>
    </Tooltip>
  );
}
