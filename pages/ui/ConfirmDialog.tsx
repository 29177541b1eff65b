import { AlertDialog } from 'radix-ui';
import { Button } from './Button';
import styles from './Dialog.module.css';
import { useTheme } from './Theme';
import { useFocusReturn } from './useFocusReturn';

interface ConfirmDialogProps {
  /** The question. */
  title: string;
  /** What will happen, and what stays. */
  description: string;
  open?: boolean;
  /** Says what the button does: "确认删除", not "确定". */
  confirmLabel: string;
  /** Null for a notice that can only be acknowledged. */
  cancelLabel?: string | null;
  danger?: boolean;
  busy?: boolean;
  onConfirm: () => void;
  onCancel: () => void;
}

/** Asks before something that can't be undone. The keyboard starts on the way back. */
export function ConfirmDialog({
  title,
  description,
  open = true,
  confirmLabel,
  cancelLabel = '取消',
  danger = false,
  busy = false,
  onConfirm,
  onCancel,
}: ConfirmDialogProps) {
  const theme = useTheme();
  const focusReturn = useFocusReturn();
  return (
    <AlertDialog.Root open={open} onOpenChange={(next) => !next && onCancel()}>
      <AlertDialog.Portal>
        <AlertDialog.Overlay className={styles.veil} data-theme={theme}>
          <AlertDialog.Content {...focusReturn} className={styles.dialog} style={{ width: 404 }}>
            <div className={styles.head}>
              <AlertDialog.Title className={styles.title}>{title}</AlertDialog.Title>
              <AlertDialog.Description className={styles.description}>{description}</AlertDialog.Description>
            </div>
            <div className={styles.foot}>
              {cancelLabel && (
                <AlertDialog.Cancel asChild>
                  <Button>{cancelLabel}</Button>
                </AlertDialog.Cancel>
              )}
              <Button
                autoFocus={!cancelLabel}
                look={danger ? 'plain' : 'strong'}
                danger={danger}
                busy={busy}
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
