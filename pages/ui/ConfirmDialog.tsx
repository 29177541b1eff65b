import { AlertDialog } from 'radix-ui';
import { type ReactNode, useRef } from 'react';
import { Button } from './Button';
import styles from './Dialog.module.css';
import { useTheme } from './Theme';
import { useFocusReturn } from './useFocusReturn';

interface ConfirmDialogProps {
  title: string;
  /** The consequences, and what is kept. */
  description: string;
  /** Names the action: "确认删除", not "确定". */
  confirmLabel: string;
  /** Null for a notice that can only be acknowledged. */
  cancelLabel?: string | null;
  danger?: boolean;
  busy?: boolean;
  /** With it, the cancel button is disabled while busy, for actions that can't be cancelled. */
  busyText?: string;
  children?: ReactNode;
  onConfirm: () => void;
  onCancel: () => void;
}

/** Asks before an action that can't be undone. The cancel button has the initial focus. */
export function ConfirmDialog({
  title,
  description,
  confirmLabel,
  cancelLabel = '取消',
  danger = false,
  busy = false,
  busyText,
  children,
  onConfirm,
  onCancel,
}: ConfirmDialogProps) {
  const theme = useTheme();
  const locked = busy && Boolean(busyText);
  const focusReturn = useFocusReturn();
  const confirm = useRef<HTMLButtonElement>(null);
  const focusFirst = (event: Event) => {
    focusReturn.onOpenAutoFocus();
    if (cancelLabel) return;
    event.preventDefault();
    confirm.current?.focus();
  };
  return (
    <AlertDialog.Root open onOpenChange={(next) => !next && !locked && onCancel()}>
      <AlertDialog.Portal>
        <AlertDialog.Overlay className={styles.veil} data-theme={theme}>
          <AlertDialog.Content
            {...focusReturn}
            onOpenAutoFocus={focusFirst}
            className={styles.dialog}
            style={{ width: 404 }}
          >
            <div className={styles.head}>
              <AlertDialog.Title className={styles.title}>{title}</AlertDialog.Title>
              <AlertDialog.Description className={styles.description}>{description}</AlertDialog.Description>
            </div>
            {children && <div className={styles.body}>{children}</div>}
            <div className={styles.foot}>
              {cancelLabel && (
                <AlertDialog.Cancel asChild>
                  <Button disabled={locked}>{cancelLabel}</Button>
                </AlertDialog.Cancel>
              )}
              <Button
                ref={confirm}
                look={danger ? 'plain' : 'strong'}
                danger={danger}
                busy={busy}
                busyText={busyText}
                onClick={onConfirm}
              >
                {confirmLabel}
              </Button>
            </div>
          </AlertDialog.Content>
        </AlertDialog.Overlay>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  );
}
