import { Copy, RefreshCw } from 'lucide-react';
import type { ApiClient } from '../../api/ApiClient';
import { notePress } from '../../base/pressSeries';
import { useSelector } from '../../base/useSelector';
import { settledPrice } from '../../forms/price/Price';
import { useWhileShort } from '../../forms/price/useWhileShort';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { Button } from '../../ui/Button';
import { StatusChip } from '../../ui/StatusChip';
import { StatusLine } from '../../ui/StatusLine';
import { noMessage } from '../../ui/Tone';
import fields from '../layout/fields.module.css';
import { usePaidPress } from '../layout/usePaidPress';
import styles from './BuyerCommentBox.module.css';
import type { BuyerComments } from './BuyerComments';

const PLACEHOLDERS = { submitting: '正在生成评语…', failed: '评语生成失败', succeeded: '暂无评语' };

interface BuyerCommentBoxProps {
  comments: BuyerComments;
  task: GenerationTask;
  apiClient: ApiClient;
}

/** The comment beside one set of photos. It is empty for a set that got none. */
export function BuyerCommentBox({ comments, task, apiClient }: BuyerCommentBoxProps) {
  const { id: taskId } = task;
  const card = useSelector(comments, (cards) => cards[taskId]);
  const failure = useWhileShort(card?.message ?? noMessage);
  const [isPressed, press] = usePaidPress();
  return (
    <div className={styles.comment}>
      <div className={styles.box}>
        <p className={fields.note}>评语草稿</p>
        <textarea
          aria-label="买家秀评语"
          placeholder={PLACEHOLDERS[card?.status ?? 'succeeded']}
          value={card?.body ?? ''}
          readOnly={!card || card.status === 'submitting'}
          onChange={(event) => comments.edit(taskId, event.currentTarget.value)}
        />
      </div>
      <div className={styles.actions}>
        <Button
          look="quiet"
          size="small"
          icon={Copy}
          disabled={!card?.body.trim()}
          onClick={() => comments.copy(taskId)}
        >
          一键复制
        </Button>
        <span role="status">
          {card?.actionMessage.text && (
            <StatusChip bare label={card.actionMessage.text} tone={card.actionMessage.tone} />
          )}
        </span>
        <StatusLine message={failure} />
      </div>
      {/* What the user has written instead stays. */}
      {(isPressed || (card?.status === 'failed' && !card.body.trim())) && (
        <div className={styles.actions}>
          <Button
            look="quiet"
            size="small"
            icon={RefreshCw}
            busy={isPressed}
            onClickCapture={notePress}
            onClick={() => press(() => comments.retry(apiClient, task))}
          >
            重新生成
          </Button>
          <span className={fields.note}>{settledPrice.note}</span>
        </div>
      )}
    </div>
  );
}
