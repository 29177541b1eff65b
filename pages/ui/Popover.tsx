import { Popover as Radix } from 'radix-ui';
import type { ReactElement, ReactNode, RefObject } from 'react';
import { classNames } from './classNames';
import styles from './Popover.module.css';
import { useTheme } from './Theme';

interface PopoverProps {
  /** The button that opens and closes it. */
  trigger: ReactElement;
  /** Names the panel for screen readers. */
  label: string;
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  align?: 'start' | 'center' | 'end';
  /** What the panel stands below, when that isn't the button. */
  anchor?: RefObject<HTMLElement | null>;
  /** Stays open while the user works beside it, until the button or Escape is pressed. */
  stays?: boolean;
  className?: string;
  children: ReactNode;
}

/** A small panel beside a button, for details and a few controls. For a list of actions, take `Menu`. */
export function Popover({
  trigger,
  label,
  open,
  onOpenChange,
  align = 'start',
  anchor,
  stays = false,
  className,
  children,
}: PopoverProps) {
  const theme = useTheme();
  return (
    <Radix.Root open={open} onOpenChange={onOpenChange}>
      {anchor && <Radix.Anchor virtualRef={anchor as RefObject<HTMLElement>} />}
      <Radix.Trigger asChild>{trigger}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          className={classNames(styles.panel, className)}
          data-theme={theme}
          aria-label={label}
          align={align}
          sideOffset={6}
          collisionPadding={8}
          onInteractOutside={(event) => stays && event.preventDefault()}
        >
          {children}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
