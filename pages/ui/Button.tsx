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
  /** For what can't be undone: red text, never a red ground. */
  danger?: boolean;
  icon?: LucideIcon;
  /** A text says why, and is shown as tooltip. */
  disabled?: boolean | string;
  busy?: boolean;
  /** Shown beside the ring while busy. The button is as wide as the longer of both texts and never moves. */
  busyText?: string;
  wide?: boolean;
  tooltip?: string;
  tooltipSide?: TooltipSide;
}

/**
 * A button that can't be pressed keeps the keyboard focus: the user who pressed it stays where he was, and can
 * read why it is off.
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
    // Also keeps Enter in a field from sending the form.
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
