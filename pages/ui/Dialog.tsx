import { X } from 'lucide-react';
import { Dialog as Radix } from 'radix-ui';
import type { ReactNode, RefObject } from 'react';
import { classNames } from './classNames';
import styles from './Dialog.module.css';
import { IconButton } from './IconButton';
import { useTheme } from './Theme';
import { useFocusReturn } from './useFocusReturn';
import { wrapTab } from './wrapTab';

interface DialogProps {
  title: string;
  /** The accessible name, if it is not the title. */
  label?: string;
  /** One or two sentences under the title. */
  description?: ReactNode;
  open?: boolean;
  /** Called by the close button, Escape and a click outside. Without it the dialog can't be dismissed. */
  onClose?: () => void;
  /** Escape and a click outside do nothing. */
  buttonsOnly?: boolean;
  /** Closing loses what the user has entered, so a click outside does nothing. */
  holdsInput?: boolean;
  /** The accessible name of the close button. */
  closeLabel?: string;
  width?: number;
  /** Gets the focus when the dialog opens, instead of the first control. */
  initialFocus?: RefObject<HTMLElement | null>;
  /** Buttons, always visible below the scrolling content. */
  footer?: ReactNode;
  className?: string;
  children?: ReactNode;
}

/** A modal dialog. It traps the focus and returns it when it closes. */
export function Dialog({
  title,
  label,
  description,
  open = true,
  onClose,
  buttonsOnly = false,
  holdsInput = false,
  closeLabel = '关闭',
  width = 424,
  initialFocus,
  footer,
  className,
  children,
}: DialogProps) {
  const theme = useTheme();
  const focusReturn = useFocusReturn();
  return (
    <Radix.Root open={open} onOpenChange={(next) => !next && !buttonsOnly && onClose?.()}>
      <Radix.Portal>
        <Radix.Overlay className={styles.veil} data-theme={theme}>
          <Radix.Content
            {...focusReturn}
            onOpenAutoFocus={(event) => {
              focusReturn.onOpenAutoFocus();
              if (!initialFocus?.current) return;
              event.preventDefault();
              initialFocus.current.focus();
            }}
            onInteractOutside={(event) => holdsInput && event.preventDefault()}
            onKeyDown={wrapTab}
            className={classNames(styles.dialog, className)}
            style={{ width }}
            {...(label && { 'aria-label': label, 'aria-labelledby': undefined })}
            {...(!description && { 'aria-describedby': undefined })}
          >
            <div className={styles.head}>
              <Radix.Title className={styles.title}>{title}</Radix.Title>
              {description && (
                <Radix.Description className={styles.description}>{description}</Radix.Description>
              )}
            </div>
            {children && <div className={styles.body}>{children}</div>}
            {footer && <div className={styles.foot}>{footer}</div>}
            {/* Last in the document, so that the dialog's first control gets the initial focus. */}
            {onClose && (
              <div className={styles.close}>
                <IconButton icon={X} label={closeLabel} onClick={onClose} />
              </div>
            )}
          </Radix.Content>
        </Radix.Overlay>
      </Radix.Portal>
    </Radix.Root>
  );
}
