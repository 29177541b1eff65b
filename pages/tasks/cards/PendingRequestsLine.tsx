import { Button } from '../../ui/Button';
import { Ring } from '../../ui/Ring';
import { isUnsent } from '../generation-v2/PendingImageRequest';
import type { GenerationTask } from '../records/GenerationTask';
import { isAt } from '../records/requestStage';
import styles from './PendingRequestsLine.module.css';

interface PendingRequestsLineProps {
  /** The open requests of the page. */
  pending: readonly GenerationTask[];
  /** Cancels the requests that were never sent. */
  onCancel(): void;
  disabled?: boolean;
  /** Follows the count while a sent request is open. */
  suffix?: string;
}

/** Counts a page's open requests, with a cancel button while any of them is unsent. */
export function PendingRequestsLine({ onCancel, disabled, suffix, ...props }: PendingRequestsLineProps) {
  // Those that never arrived are looked up for an hour, in case that the service lists them late.
  const pending = props.pending.filter((entry) => !isAt(entry, 'missing'));
  if (pending.length === 0) return null;
  const unsent = pending.filter(isUnsent).length;
  const sent = pending.length - unsent;
  return (
    <div className={styles.line}>
      {sent > 0 && <Ring small />}
      <span>
        {sent === 0 ? `${unsent} 个任务待提交` : `${sent} 个任务处理中`}
        {sent > 0 && suffix}
        {sent > 0 && unsent > 0 && `；${unsent} 个待提交`}
      </span>
      {unsent > 0 && (
        <Button look="quiet" size="small" disabled={disabled} onClick={onCancel}>
          取消未提交请求
        </Button>
      )}
    </div>
  );
}
