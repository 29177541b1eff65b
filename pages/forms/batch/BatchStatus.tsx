import { PendingRequestsLine } from '../../tasks/cards/PendingRequestsLine';
import { Button } from '../../ui/Button';
import { StatusLine } from '../../ui/StatusLine';
import styles from './BatchStatus.module.css';
import type { PictureBatch } from './usePictureBatch';

interface BatchNewsProps {
  batch: Pick<
    PictureBatch,
    'pending' | 'cancelUnsent' | 'resave' | 'isBusy' | 'message' | 'isV2' | 'capability'
  >;
  resaveLabel: string;
  /** How the newer model is paid, while it can be used. */
  newestNote: string;
}

/** What a form says over its button about what it has sent. */
export function BatchStatus({ batch, resaveLabel, newestNote }: BatchNewsProps) {
  const { pending, cancelUnsent, resave, isBusy, message, isV2, capability } = batch;
  return (
    <>
      <PendingRequestsLine pending={pending} onCancel={cancelUnsent} />
      {resave && (
        <Button look="quiet" size="small" className={styles.resave} disabled={isBusy} onClick={resave}>
          {resaveLabel}
        </Button>
      )}
      {isV2 && capability.available && <p className={styles.note}>{newestNote}</p>}
      <StatusLine message={message.text} tone={message.tone} />
    </>
  );
}
