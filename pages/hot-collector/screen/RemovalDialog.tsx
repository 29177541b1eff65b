import { ConfirmDialog } from '../../ui/ConfirmDialog';

export interface Removal {
  question: string;
  consequence: string;
  confirmLabel: string;
  run: () => Promise<void>;
}

export function RemovalDialog({ removal, onClose }: { removal: Removal; onClose: () => void }) {
  return (
    <ConfirmDialog
      danger
      title={removal.question}
      description={removal.consequence}
      confirmLabel={removal.confirmLabel}
      onCancel={onClose}
      onConfirm={() => {
        onClose();
        void removal.run();
      }}
    />
  );
}
