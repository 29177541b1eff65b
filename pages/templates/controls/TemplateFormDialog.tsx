import { type ComponentProps, useId } from 'react';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { StatusLine } from '../../ui/StatusLine';
import type { Message } from '../../ui/Tone';
import styles from './TemplateFormDialog.module.css';
import { useSubmitMessage } from './useSubmitMessage';

interface TemplateFormDialogProps extends Omit<ComponentProps<typeof Dialog>, 'footer'> {
  onClose: () => void;
  submitLabel: string;
  onSubmit: () => Promise<Message>;
  /** How long a success stays on screen before the dialog closes. */
  closeAfterMs: number;
}

/** The frame of the save and edit dialogs: their fields, a message line and the two buttons. */
export function TemplateFormDialog({
  submitLabel,
  onSubmit,
  closeAfterMs,
  children,
  ...dialog
}: TemplateFormDialogProps) {
  const formId = useId();
  const { busy, message, submit } = useSubmitMessage(closeAfterMs, dialog.onClose);
  return (
    <Dialog
      {...dialog}
      holdsInput
      footer={
        <div className={styles.footer}>
          <StatusLine message={message} className={styles.message} />
          <div className={styles.buttons}>
            <Button onClick={dialog.onClose}>取消</Button>
            <Button type="submit" form={formId} look="strong" busy={busy} busyText="保存中">
              {submitLabel}
            </Button>
          </div>
        </div>
      }
    >
      <form
        id={formId}
        className={styles.fields}
        onSubmit={(event) => {
          event.preventDefault();
          void submit(onSubmit);
        }}
      >
        {children}
      </form>
    </Dialog>
  );
}
