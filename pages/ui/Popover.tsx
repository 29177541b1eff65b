import { Popover as Radix } from 'radix-ui';
import type { ReactElement, ReactNode, RefObject } from 'react';
import { classNames } from './classNames';
import styles from './Popover.module.css';
import { useTheme } from './Theme';

interface PopoverProps {
  trigger: ReactElement;
  /** The accessible name of the panel. */
  label: string;
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  align?: 'start' | 'center' | 'end';
  /** The element to align the panel with, if not the trigger. */
  anchor?: RefObject<HTMLElement | null>;
  /** Closes only by its trigger or Escape, not by clicks outside. */
  stays?: boolean;
  /** The trigger gets the focus back unless this prevents it. */
  onCloseAutoFocus?: (event: Event) => void;
  className?: string;
  children: ReactNode;
}

/** A small panel for details and a few controls. For a list of actions, use `Menu`. */
export function Popover({
  trigger,
  label,
  open,
  onOpenChange,
  align = 'start',
  anchor,
  stays = false,
  onCloseAutoFocus,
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
          onCloseAutoFocus={onCloseAutoFocus}
          onInteractOutside={(event) => stays && event.preventDefault()}
        >
          {children}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
