import { Popover } from 'radix-ui';
import { useRef } from 'react';
import styles from './CaretMenu.module.css';
import { Picture } from './Picture';
import { useTheme } from './Theme';

export interface CaretMenuEntry {
  key: string;
  label: string;
  detail?: string;
  picture?: string;
  /** Text shown in place of a picture. */
  mark?: string;
}

interface CaretMenuProps {
  /** The text field refers to it in `aria-controls`, and to the marked entry in `aria-activedescendant`. */
  id: string;
  title: string;
  entries: readonly CaretMenuEntry[];
  /** The text beside which the menu opens. */
  at: Range;
  /** The index of the entry that Enter chooses. */
  marked: number;
  onMark: (index: number) => void;
  onChoose: (index: number) => void;
  /** Called on Escape, and on a click or focus outside. */
  onClose: () => void;
  /** Called before `onClose` when Escape closes the menu. */
  onEscape?: () => void;
}

export const caretMenuEntryId = (menuId: string, index: number): string => `${menuId}-${index}`;

/** A menu at the text caret. The focus stays in the text field, which handles the keys. */
export function CaretMenu({
  id,
  title,
  entries,
  at,
  marked,
  onMark,
  onChoose,
  onClose,
  onEscape,
}: CaretMenuProps) {
  const theme = useTheme();
  const anchor = useRef(at);
  anchor.current = at;
  return (
    <Popover.Root open onOpenChange={onClose}>
      <Popover.Anchor virtualRef={anchor} />
      <Popover.Portal>
        <Popover.Content
          className={styles.menu}
          data-theme={theme}
          align="start"
          sideOffset={6}
          collisionPadding={8}
          aria-label={title}
          onEscapeKeyDown={onEscape}
          onOpenAutoFocus={(event) => event.preventDefault()}
          onCloseAutoFocus={(event) => event.preventDefault()}
          // Keeps the caret in place.
          onMouseDown={(event) => event.preventDefault()}
        >
          <p className={styles.title}>{title}</p>
          <div role="listbox" id={id} aria-label={title}>
            {entries.map((entry, index) => (
              // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard is in the text field
              <div
                key={entry.key}
                id={caretMenuEntryId(id, index)}
                role="option"
                tabIndex={-1}
                aria-selected={index === marked}
                className={styles.entry}
                ref={(element) => {
                  if (index === marked) element?.scrollIntoView({ block: 'nearest' });
                }}
                onMouseMove={() => onMark(index)}
                onClick={() => onChoose(index)}
              >
                {entry.picture || !entry.mark ? (
                  <Picture src={entry.picture} alt="" width={30} className={styles.picture} />
                ) : (
                  <span className={styles.mark} aria-hidden>
                    {entry.mark}
                  </span>
                )}
                <span className={styles.words}>
                  {entry.label}
                  {entry.detail && <small>{entry.detail}</small>}
                </span>
              </div>
            ))}
          </div>
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}
