import { PendingRequestsLine } from '../../tasks/cards/PendingRequestsLine';
import { Button } from '../../ui/Button';
import styles from './BatchStatus.module.css';
import type { PictureBatchView } from './usePictureBatch';

interface BatchStatusProps {
  batch: Pick<PictureBatchView, 'pending' | 'cancelUnsent' | 'resave' | 'isBusy' | 'isV2' | 'capability'>;
  resaveLabel: string;
  /** The billing note of the v2 model, shown while it is available. */
  v2Note: string;
}

/** The submitted requests of a form, shown below its button. */
export function BatchStatus({ batch, resaveLabel, v2Note }: BatchStatusProps) {
  const { pending, cancelUnsent, resave, isBusy, isV2, capability } = batch;
  return (
    <>
      <PendingRequestsLine pending={pending} onCancel={cancelUnsent} />
      {resave && (
        <Button look="quiet" size="small" className={styles.resave} disabled={isBusy} onClick={resave}>
          {resaveLabel}
        </Button>
      )}
      {isV2 && capability.available && <p className={styles.note}>{v2Note}</p>}
    </>
  );
}
