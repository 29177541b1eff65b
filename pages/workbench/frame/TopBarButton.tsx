import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { Tooltip } from '../../ui/Tooltip';
import styles from './TopBarButton.module.css';

interface TopBarButtonProps extends ComponentProps<'button'> {
  icon: LucideIcon;
  label: string;
  /** Empty for a button whose popup already names it. */
  tooltip?: string;
}

/** An icon button of the top bar; children are rendered as badges. */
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
