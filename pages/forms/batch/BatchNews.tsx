import { PendingRequestsLine } from '../../tasks/cards/PendingRequestsLine';
import { Button } from '../../ui/Button';
import { StatusLine } from '../../ui/StatusLine';
import styles from './BatchNews.module.css';
import type { PictureBatch } from './usePictureBatch';

interface BatchNewsProps {
  batch: Pick<
    PictureBatch,
    'pending' | 'cancelUnsent' | 'resave' | 'isBusy' | 'message' | 'isNewest' | 'capability'
  >;
  resaveLabel: string;
  /** How the newer model is paid, while it can be used. */
  newestNote: string;
}

/** What a form says over its button about what it has sent. */
export function BatchNews({ batch, resaveLabel, newestNote }: BatchNewsProps) {
  const { pending, cancelUnsent, resave, isBusy, message, isNewest, capability } = batch;
  return (
    <>
      <PendingRequestsLine pending={pending} onCancel={cancelUnsent} />
      {resave && (
        <Button look="quiet" size="small" className={styles.resave} disabled={isBusy} onClick={resave}>
          {resaveLabel}
        </Button>
      )}
      {isNewest && capability.available && <p className={styles.note}>{newestNote}</p>}
      <StatusLine message={message.text ?? ''} tone={message.tone} />
    </>
  );
}
