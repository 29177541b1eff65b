import { ConfirmDialog } from '../../ui/ConfirmDialog';

interface RemoveReferenceDialogProps {
  label: string;
  onConfirm: () => void;
  onClose: () => void;
}

/** Asks before a picture is deleted that a prompt names. */
export const RemoveReferenceDialog = ({ label, onConfirm, onClose }: RemoveReferenceDialogProps) => (
  <ConfirmDialog
    title={`删除${label}`}
    description="该参考图已被提示词引用，删除后引用将失效。"
    confirmLabel="确认删除"
    danger
    onConfirm={() => {
      onClose();
      onConfirm();
    }}
    onCancel={onClose}
  />
);
