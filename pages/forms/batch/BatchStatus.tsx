import { PendingRequestsLine } from '../../tasks/cards/PendingRequestsLine';
import { Button } from '../../ui/Button';
import styles from './BatchStatus.module.css';
import type { PictureBatchView } from './usePictureBatch';

interface BatchStatusProps {
  batch: Pick<PictureBatchView, 'pending' | 'cancelUnsent' | 'resave' | 'isBusy'>;
  resaveLabel: string;
}

/** The submitted requests of a form, shown below its button. */
export function BatchStatus({ batch, resaveLabel }: BatchStatusProps) {
  const { pending, cancelUnsent, resave, isBusy } = batch;
  return (
    <>
      <PendingRequestsLine pending={pending} onCancel={cancelUnsent} />
      {resave && (
        <Button look="quiet" size="small" className={styles.resave} disabled={isBusy} onClick={resave}>
          {resaveLabel}
        </Button>
      )}
    </>
  );
}
