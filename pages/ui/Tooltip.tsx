import { Tooltip as Radix } from 'radix-ui';
import { createContext, type ReactElement, type ReactNode, useContext, useState } from 'react';
import { useTheme } from './Theme';
import styles from './Tooltip.module.css';

const InsideGroup = createContext(false);

/** Tooltips inside one group follow each other without the first delay. The client has one around everything. */
export function TooltipGroup({ children }: { children: ReactNode }) {
  return (
    <InsideGroup.Provider value={true}>
      <Radix.Provider delayDuration={450} skipDelayDuration={250}>
        {children}
      </Radix.Provider>
    </InsideGroup.Provider>
  );
}

export type TooltipSide = 'top' | 'right' | 'bottom' | 'left';

interface TooltipProps {
  /** Nothing is shown while it is empty; the child stays the same element either way. */
  text?: string;
  side?: TooltipSide;
  children: ReactElement;
}

/** A short text for the pointer and for keyboard focus. */
export function Tooltip({ text, side = 'top', children }: TooltipProps) {
  const grouped = useContext(InsideGroup);
  const theme = useTheme();
  const [open, setOpen] = useState(false);
  const tooltip = (
    <Radix.Root open={open && Boolean(text)} onOpenChange={setOpen}>
      <Radix.Trigger asChild>{children}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          className={styles.tip}
          data-theme={theme}
          side={side}
          sideOffset={6}
          collisionPadding={8}
        >
          {text}
          <Radix.Arrow className={styles.arrow} width={10} height={5} />
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
  return grouped ? tooltip : <TooltipGroup>{tooltip}</TooltipGroup>;
}
