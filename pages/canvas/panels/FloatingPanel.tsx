import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames } from '../../ui/classNames';
import { IconButton } from '../../ui/IconButton';
import styles from './FloatingPanel.module.css';

interface FloatingPanelProps {
  title: string;
  /** Stands between the title and the close button. */
  aside?: ReactNode;
  closeLabel?: string;
  className?: string;
  onClose: () => void;
  children: ReactNode;
}

/** The frame of the panels that open beside the rail. */
export function FloatingPanel({
  title,
  aside,
  closeLabel = '关闭',
  className,
  onClose,
  children,
}: FloatingPanelProps) {
  return (
    <section className={classNames(styles.panel, className)} aria-label={title} data-floating>
      <header className={styles.header}>
        <h2>{title}</h2>
        {aside}
        <IconButton size="small" icon={X} label={closeLabel} onClick={onClose} />
      </header>
      {children}
    </section>
  );
}

export function PanelMessage({ children }: { children: ReactNode }) {
  return (
    <p className={styles.message} role="status">
      {children}
    </p>
  );
}
