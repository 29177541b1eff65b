/*
 * Lists a task's facts as pairs of label and value, with a copy button on those that carry a text
 * to copy, and a button for the folder below them.
 */
import { Button } from '../../ui/Button';
import { copyText } from '../../ui/copyText';
import { FeedbackButton } from '../../ui/FeedbackButton';
import type { CardView } from './cardView';
import styles from './TaskFacts.module.css';

interface TaskFactsProps {
  /**
   * Labels must be unique within one list, as they are the React keys. The optional third entry is
   * what gets copied, and it may differ from the value shown.
   */
  facts: CardView['facts'];
  /**
   * Without it there is no folder button.
   */
  onOpenFolder?: () => void;
}

export function TaskFacts({ facts, onOpenFolder }: TaskFactsProps) {
  return (
    <div className={styles.facts}>
      <dl>
        {facts.map(([label, value, copied]) => (
          <div key={label}>
            <dt>
              {label}
              {copied && (
                <FeedbackButton
                  look="quiet"
                  size="small"
                  className={styles.copy}
                  aria-label={`复制${label}`}
                  action={async () => ((await copyText(copied)) === 'copied' ? '已复制' : '复制失败')}
                >
                  复制
                </FeedbackButton>
              )}
            </dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      {onOpenFolder && (
        <Button size="small" onClick={onOpenFolder}>
          打开目录
        </Button>
      )}
    </div>
  );
}
