import { classNames } from './classNames';
import styles from './ProgressBar.module.css';

interface ProgressBarProps {
  /** The accessible name. */
  label: string;
  /** 0 to 100, or null if unknown. */
  value: number | null;
  tone?: 'working' | 'success' | 'error';
}

export function ProgressBar({ label, value, tone = 'working' }: ProgressBarProps) {
  const known = value === null ? undefined : Math.round(Math.min(100, Math.max(0, value)));
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={known}
      className={classNames(styles.bar, styles[tone])}
    >
      <div
        className={classNames(styles.fill, known === undefined && styles.unknown)}
        style={known === undefined ? undefined : { width: `${known}%` }}
      />
    </div>
  );
}
