import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames } from './classNames';
import styles from './EmptyState.module.css';

interface EmptyStateProps {
  icon: LucideIcon;
  title: string;
  /** One sentence: what will appear here, or what to do. */
  text?: string;
  /** A button for the next step. */
  action?: ReactNode;
  /** Fills its container, without a background of its own. */
  alone?: boolean;
  className?: string;
}

export function EmptyState({ icon: Icon, title, text, action, alone = false, className }: EmptyStateProps) {
  return (
    <div className={classNames(styles.empty, alone && styles.alone, className)}>
      <Icon aria-hidden />
      <b>{title}</b>
      {text && <p>{text}</p>}
      {action && <div className={styles.action}>{action}</div>}
    </div>
  );
}
