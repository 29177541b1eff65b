import { Button } from '../../ui/Button';
import { Ring } from '../../ui/Ring';
import { isUnsent } from '../generation-v2/PendingImageRequest';
import type { GenerationTask } from '../records/GenerationTask';
import styles from './PendingRequestsLine.module.css';

interface PendingRequestsLineProps {
  /** The open requests of the page. */
  pending: readonly GenerationTask[];
  /** Gives up those that were never sent. */
  onCancel(): void;
  disabled?: boolean;
}

/** How many requests of a page are open. For as long as one of them was never sent, it can be given up here. */
export function PendingRequestsLine({ pending, onCancel, disabled }: PendingRequestsLineProps) {
  if (pending.length === 0) return null;
  const hasUnsent = pending.some(isUnsent);
  return (
    <div className={styles.line}>
      {!pending.every(isUnsent) && <Ring small />}
      <span role="status">{pending.length} 个任务处理中</span>
      {hasUnsent && (
        <Button look="quiet" size="small" disabled={disabled} onClick={onCancel}>
          取消未提交请求
        </Button>
      )}
    </div>
  );
}
