import { HoverCard as Radix } from 'radix-ui';
import { type ReactElement, type ReactNode, useState } from 'react';
import styles from './HoverCard.module.css';
import { useTheme } from './Theme';

interface HoverCardProps {
  /** What it belongs to: one thing, or several that take turns in the content. */
  children: ReactElement;
  /** A closer look for the eye; whatever is in it must be said elsewhere too. Without one nothing is shown. */
  content: ReactNode;
  side?: 'top' | 'left';
}

/** A closer look at something small, beside it, while the pointer or the keyboard is there. */
export function HoverCard({ children, content, side = 'top' }: HoverCardProps) {
  const theme = useTheme();
  const [open, setOpen] = useState(false);
  return (
    <Radix.Root openDelay={350} closeDelay={80} open={open && Boolean(content)} onOpenChange={setOpen}>
      <Radix.Trigger asChild>{children}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          className={styles.card}
          data-theme={theme}
          side={side}
          align={side === 'left' ? 'start' : 'center'}
          sideOffset={side === 'left' ? 20 : 8}
          collisionPadding={8}
          aria-hidden
        >
          {content}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
