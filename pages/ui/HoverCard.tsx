import { HoverCard as Radix } from 'radix-ui';
import { type ReactElement, type ReactNode, useState } from 'react';
import styles from './HoverCard.module.css';
import { useTheme } from './Theme';

interface HoverCardProps {
  /** What it belongs to. */
  children: ReactElement;
  /** A closer look for the eye; whatever is in it must be said elsewhere too. */
  content: ReactNode;
  /** Not now, such as while the child is being moved. */
  disabled?: boolean;
}

/** A closer look at something small, above it, while the pointer rests there. */
export function HoverCard({ children, content, disabled = false }: HoverCardProps) {
  const theme = useTheme();
  const [open, setOpen] = useState(false);
  return (
    <Radix.Root openDelay={350} closeDelay={80} open={open && !disabled} onOpenChange={setOpen}>
      <Radix.Trigger asChild>{children}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          className={styles.card}
          data-theme={theme}
          side="top"
          sideOffset={8}
          collisionPadding={8}
          aria-hidden
        >
          {content}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
