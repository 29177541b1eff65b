import type { LucideIcon } from 'lucide-react';
import { DropdownMenu } from 'radix-ui';
import { type ReactElement, useRef } from 'react';
import { classNames } from './classNames';
import styles from './Menu.module.css';
import { useTheme } from './Theme';
import { Tooltip } from './Tooltip';

export type MenuEntry =
  | {
      label: string;
      icon?: LucideIcon;
      /** Muted text at the end of the entry. */
      hint?: string;
      /** For example, why the entry is disabled. */
      tooltip?: string;
      danger?: boolean;
      disabled?: boolean;
      onSelect: () => void;
    }
  | 'separator';

interface MenuProps {
  trigger: ReactElement;
  entries: readonly MenuEntry[];
  /** A heading above the entries. */
  title?: string;
  side?: 'bottom' | 'right';
  align?: 'start' | 'center' | 'end';
  /** Only for a menu that can also be opened by other means than its trigger. */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
}

/** A drop-down menu of actions. */
export function Menu({ trigger, entries, title, side, align = 'start', open, onOpenChange }: MenuProps) {
  const theme = useTheme();
  // Runs once the trigger has the focus again, so that a dialog it opens returns the focus there.
  const chosen = useRef<(() => void) | null>(null);
  return (
    <DropdownMenu.Root modal={false} open={open} onOpenChange={onOpenChange}>
      <DropdownMenu.Trigger asChild>{trigger}</DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        {/* A landmark, since the portal is outside those of the page. */}
        <section aria-label="菜单">
          <DropdownMenu.Content
            className={styles.menu}
            data-theme={theme}
            side={side}
            align={align}
            sideOffset={4}
            collisionPadding={8}
            loop
            onCloseAutoFocus={() => {
              const run = chosen.current;
              chosen.current = null;
              if (run) queueMicrotask(run);
            }}
          >
            {title && <DropdownMenu.Label className={styles.title}>{title}</DropdownMenu.Label>}
            {entries.map((entry, index) =>
              entry === 'separator' ? (
                // biome-ignore lint/suspicious/noArrayIndexKey: separators have nothing else to tell them apart
                <DropdownMenu.Separator key={index} className={styles.separator} />
              ) : (
                <Tooltip key={entry.label} text={entry.tooltip} side="right">
                  <DropdownMenu.Item
                    className={classNames(styles.entry, entry.danger && styles.danger)}
                    disabled={entry.disabled}
                    onSelect={() => {
                      chosen.current = entry.onSelect;
                    }}
                  >
                    {entry.icon && <entry.icon aria-hidden />}
                    {entry.label}
                    {entry.hint && <span className={styles.hint}>{entry.hint}</span>}
                  </DropdownMenu.Item>
                </Tooltip>
              ),
            )}
          </DropdownMenu.Content>
        </section>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}
