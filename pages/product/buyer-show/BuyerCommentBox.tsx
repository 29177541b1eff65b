import { Copy } from 'lucide-react';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { StatusChip } from '../../ui/StatusChip';
import { StatusLine } from '../../ui/StatusLine';
import fields from '../layout/fields.module.css';
import styles from './BuyerCommentBox.module.css';
import type { BuyerComments } from './BuyerComments';

const PLACEHOLDERS = { submitting: '正在生成评语…', failed: '评语生成失败', succeeded: '暂无评语' };

/** The comment beside one set of photos. It is empty for a set that got none. */
export function BuyerCommentBox({ comments, taskId }: { comments: BuyerComments; taskId: string }) {
  const card = useSelector(comments, (cards) => cards[taskId]);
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
        {card?.status === 'failed' && <StatusLine message={card.message} />}
      </div>
    </div>
  );
}
