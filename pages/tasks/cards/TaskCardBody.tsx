import { Button } from '../../ui/Button';
import { RechargeLink } from '../../ui/RechargeLink';
import { StatusChip } from '../../ui/StatusChip';
import type { CardView } from './cardView';
import styles from './TaskCardBody.module.css';
import { TaskFacts } from './TaskFacts';
import type { TaskCardControls } from './useTaskCard';

interface TaskCardBodyProps {
  view: CardView;
  card: TaskCardControls;
}

/** The text and buttons under a task's picture. */
export function TaskCardBody({ view, card }: TaskCardBodyProps) {
  const { title, step, message, needsUser, isStateShown } = view;
  const refusal = view.actions.find((action) => action.refusal)?.refusal;
  const isReasonShown =
    needsUser || step === 'checking' || step === 'cancelled' || view.isPartial || view.isSlow;
  const caption = view.lines.map((line) => (
    <p key={line} className={styles.line}>
      {line}
    </p>
  ));
  return (
    <div className={styles.body}>
      <div className={styles.head}>
        <h3 title={title}>{title}</h3>
        {isStateShown && <StatusChip bare label={view.word} tone={view.tone} />}
        {!isStateShown && !view.isCompact && caption}
      </div>
      {(isStateShown || view.isCompact) && (
        <div className={styles.head}>
          <div>{caption}</div>
          {view.isTerse && !needsUser && (
            <Button look="quiet" size="small" className={styles.small} onClick={card.openDetails}>
              {card.detailsOpen ? '收起' : '详情'}
            </Button>
          )}
        </div>
      )}
      {isReasonShown && message && (
        <p className={styles.message}>
          {message} <RechargeLink reason={view.reason} />
        </p>
      )}
      {card.note.text && (
        <p className={styles.message}>
          {card.note.text} <RechargeLink reason={card.note.reason} />
        </p>
      )}
      {needsUser && card.buttons.length > 0 && (
        <div className={styles.actions}>
          {card.buttons.map(({ kind, isKey, label, ...button }) => (
            <Button
              key={kind}
              look="quiet"
              size="small"
              className={isKey ? styles.key : styles.small}
              aria-description={view.name}
              {...button}
            >
              {label}
            </Button>
          ))}
        </div>
      )}
      {refusal && (needsUser || card.detailsOpen) && <p className={styles.line}>{refusal}</p>}
      {card.detailsOpen && <TaskFacts facts={view.facts} onOpenFolder={card.openFolder} />}
    </div>
  );
}
