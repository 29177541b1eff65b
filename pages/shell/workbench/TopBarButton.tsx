import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { Tooltip } from '../../ui/Tooltip';
import styles from './TopBarButton.module.css';

interface TopBarButtonProps extends ComponentProps<'button'> {
  icon: LucideIcon;
  label: string;
  /** Empty where the button opens something that names itself. */
  tooltip?: string;
}

/** A sign in the top bar; its children are the marks on it. */
export function TopBarButton({ icon: Icon, label, tooltip = label, children, ...button }: TopBarButtonProps) {
  return (
    <Tooltip text={tooltip} side="bottom">
      <button type="button" {...button} className={styles.button} aria-label={label}>
        <Icon aria-hidden />
        {children}
      </button>
    </Tooltip>
  );
}
