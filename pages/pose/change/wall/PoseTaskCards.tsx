/*
 * Renders the cards of the pose requests as a grid, with a heading or a rule where a new group
 * starts. The list passes the workspace and the preview callback down, and each card selects its
 * own task, save state and saved file from the store by task id. `poseCardView` turns these into
 * what `PoseTile` displays, and this code adds the lines below it: advice, errors, the outcome of
 * a save and the details.
 */
import { Fragment, memo } from 'react';
import { poseWireRequestId } from '../../../../contracts/pose/PoseTask';
import { useSelector } from '../../../base/useSelector';
import { Collapsible } from '../../../ui/Collapsible';
import { classNames } from '../../../ui/classNames';
import { RechargeLink } from '../../../ui/RechargeLink';
import type { PoseWorkspace } from '../store/createPoseWorkspace';
import type { PoseTaskCard } from '../store/PoseState';
import styles from './PoseResultsWall.module.css';
import { type OpenPosePreview, PoseTile } from './PoseTile';
import { pointLines, poseCardView, SUPPORT_ADVICE, UNVERIFIED_NOTE } from './poseCardView';

interface Shared {
  workspace: PoseWorkspace;
  onPreview: OpenPosePreview;
}

/** `cards` are in display order. Each photo of a folder batch starts a row of its own. */
export function PoseTaskCards({ cards, ...shared }: Shared & { cards: readonly PoseTaskCard[] }) {
  // The batch id is part of the value, so the same photo in two batches gives two groups. Cards
  // without a folder photo give undefined, as does the missing card before the first one. For
  // b1/a, b1/a, none, none the list gets a heading, nothing, a rule, nothing; a list that starts
  // with a card without a photo gets no rule at the top.
  const photoOf = (card?: PoseTaskCard) => card?.folderPhotoKey && `${card.batchId}/${card.folderPhotoKey}`;
  return (
    <section className={styles.grid} aria-label="独立姿势任务">
      {cards.map((card, index) => (
        <Fragment key={card.clientRequestId}>
          {photoOf(card) !== photoOf(cards[index - 1]) &&
            (card.folderPhotoKey ? <h3 className={styles.photoName}>{card.folderPhotoName}</h3> : <hr />)}
          <RequestCard card={card} {...shared} />
        </Fragment>
      ))}
    </section>
  );
}

/**
 * With memo, a new `cards` array doesn't render a card again whose object is the same, provided
 * that `workspace` and `onPreview` keep their identity. Passing an inline callback as `onPreview`
 * would undo this.
 */
const RequestCard = memo(function RequestCard({
  card,
  workspace,
  onPreview,
}: Shared & { card: PoseTaskCard }) {
  // A card that has no task id yet uses '', which is falsy and so also leaves the task line out of
  // the details.
  const { mainTaskId = '', source } = card;
  const { task, save, saved } = useSelector(workspace, ({ tasks, saves, savedTasks }) => ({
    task: tasks[mainTaskId],
    save: saves[mainTaskId],
    saved: savedTasks[mainTaskId],
  }));
  // Whether a saved file exists is passed along, since a card can have one before its task is in
  // the store.
  const view = poseCardView(card, task, saved !== undefined);
  // `batchIndex` counts from zero, so index 0 is titled "姿势 1".
  const title = `姿势 ${card.batchIndex + 1}`;
  // The condition receipt takes precedence over the depth receipt, and either is displayed only
  // when the source names no template.
  const receiptId = source?.conditionReceiptId ?? source?.depthReceiptId;
  const details = [
    mainTaskId && `任务 ${mainTaskId}`,
    source?.templateId ? `模板 ${source.templateId}` : receiptId && `参考图 ${receiptId}`,
    ...pointLines(task),
  ].filter(Boolean);
  // An error is shown as a line of its own, a success beside the details; a message of another
  // tone isn't shown.
  const saveMessage = save?.message;

  return (
    <PoseTile
      api={workspace.api}
      task={task}
      saved={saved}
      view={view}
      title={title}
      tooltip={view.tooltip}
      image={{ alt: `${title} 的结果`, label: '查看该姿势结果' }}
      save={{
        label: '保存这张',
        isSaving: Boolean(save?.isSaving),
        isSaved: workspace.saving.isSaved(mainTaskId),
        disabled: false,
        run: () => workspace.saving.savePoseTaskCard(mainTaskId),
      }}
      onPreview={onPreview}
    >
      {view.tone === 'warning' && (
        <p className={styles.line}>
          任务 {mainTaskId} · 请求 {poseWireRequestId(card.clientRequestId)}
          {SUPPORT_ADVICE}
        </p>
      )}
      {task?.status === 'quality_pending' && view.result && (
        <p className={styles.line} title={UNVERIFIED_NOTE}>
          待验图可预览、保存
        </p>
      )}
      {card.error && card.error !== view.badge && (task || !saved) && (
        <p className={styles.line}>
          {card.error} <RechargeLink reason={card.reason} />
        </p>
      )}
      {saveMessage?.tone === 'error' && (
        <p className={classNames(styles.line, styles.bad)}>{saveMessage.text}</p>
      )}
      <div className={styles.more}>
        {details.length > 0 && (
          <Collapsible title="任务详情">
            {details.map((line) => (
              <p key={line} className={styles.line}>
                {line}
              </p>
            ))}
          </Collapsible>
        )}
        {saveMessage?.tone === 'success' && <span>{saveMessage.text}</span>}
      </div>
    </PoseTile>
  );
});
