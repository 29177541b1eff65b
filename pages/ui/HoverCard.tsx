import { HoverCard as Radix } from 'radix-ui';
import { type ReactElement, type ReactNode, useState } from 'react';
import styles from './HoverCard.module.css';
import { useTheme } from './Theme';

interface HoverCardProps {
  children: ReactElement;
  /** Hidden from screen readers, so everything in it must be available elsewhere too. Null shows nothing. */
  content: ReactNode;
}

/** An enlarged view beside a small element, shown on hover and keyboard focus. */
export function HoverCard({ children, content }: HoverCardProps) {
  const theme = useTheme();
  const [open, setOpen] = useState(false);
  return (
    <Radix.Root openDelay={350} closeDelay={80} open={open && Boolean(content)} onOpenChange={setOpen}>
      <Radix.Trigger asChild>{children}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          className={styles.card}
          data-theme={theme}
          side="left"
          align="start"
          sideOffset={20}
          collisionPadding={8}
          aria-hidden
        >
          {content}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
