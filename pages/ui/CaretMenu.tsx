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
  /** Stands in for a picture that has no address. */
  mark?: string;
}

interface CaretMenuProps {
  /** The text field names it in `aria-controls`, and the marked entry in `aria-activedescendant`. */
  id: string;
  title: string;
  entries: readonly CaretMenuEntry[];
  /** The text that it belongs to. */
  at: Range;
  /** The entry that Enter takes. */
  marked: number;
  onMark: (index: number) => void;
  onChoose: (index: number) => void;
  /** After Escape, and after a press or focus elsewhere. */
  onClose: () => void;
  /** Before `onClose`, when Escape did it. */
  onEscape?: () => void;
}

export const caretMenuEntryId = (menuId: string, index: number): string => `${menuId}-${index}`;

/** A list of choices at the caret. The keyboard stays in the text: its field moves the mark and takes the entry. */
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
          // A press on an entry leaves the caret where it is.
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
                  <Picture src={entry.picture} alt="" className={styles.picture} />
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
