/*
 * Lays out the results column: notices on top, then a scroller with the task cards, the shown task
 * and the history. The open preview is state of this component; cards and the shown task set it
 * through `onPreview`, and the dialog is rendered from it. Scrolling is handled here too, for a
 * new batch, for a task that appears while the workspace is busy, and for a pick from the history.
 * The `data-scroller` attribute is what the result images look up as the root of their
 * intersection observers.
 */
import { PersonStanding } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useShown } from '../../../base/shown';
import { useSelector } from '../../../base/useSelector';
import { EmptyState } from '../../../ui/EmptyState';
import { StatusChip } from '../../../ui/StatusChip';
import type { PoseWorkspace } from '../store/createPoseWorkspace';
import { cardsInDisplayOrder } from '../store/poseTaskCards';
import { PoseHistory } from './PoseHistory';
import { PreparationNotice, ReviewNotice } from './PoseNotices';
import { type PosePreviewRequest, PoseResultPreviewDialog } from './PoseResultPreviewDialog';
import styles from './PoseResultsWall.module.css';
import { PoseTaskCards } from './PoseTaskCards';
import { ShownPoseTask } from './ShownPoseTask';

export function PoseResultsWall({
  workspace,
  isSignedIn,
}: {
  workspace: PoseWorkspace;
  isSignedIn: boolean;
}) {
  // Compared by identity, so the sorting below is repeated when the store holds a new array and
  // not on other renders.
  const unordered = useSelector(workspace, (state) => state.cards, Object.is);
  const cards = useMemo(() => cardsInDisplayOrder(unordered), [unordered]);
  // Read through `tasks`, so it stays undefined until the task itself is in the store. An id alone
  // neither reveals the wrapper nor hides the empty state.
  const shownTaskId = useSelector(workspace, (state) => state.tasks[state.shownTaskId]?.mainTaskId);
  const [preview, setPreview] = useState<PosePreviewRequest | null>(null);
  // Drops the preview during render once the page is no longer shown. The check for an open
  // preview is needed: setting state on each render would loop.
  if (!useShown() && preview) setPreview(null);

  // What the user has just sent or picked comes into view.
  const scroller = useRef<HTMLDivElement>(null);
  const shown = useRef<HTMLDivElement>(null);
  // Waits for a frame because the wrapper is `hidden` until the picked task has been rendered. A
  // pick calls this directly, so picking the task that is already shown scrolls as well, although
  // no effect runs.
  const revealShown = () => requestAnimationFrame(() => shown.current?.scrollIntoView({ block: 'nearest' }));
  const newestBatchId = cards[0]?.batchId;
  useEffect(() => {
    if (newestBatchId) scroller.current?.scrollTo(0, 0);
  }, [newestBatchId]);
  useEffect(() => {
    // `busy` is read at this moment and isn't a dependency, so the end of a request doesn't move
    // the page by itself.
    if (shownTaskId && workspace.getState().busy) shown.current?.scrollIntoView({ block: 'nearest' });
  }, [workspace, shownTaskId]);

  return (
    <>
      <header className={styles.header}>
        <h2>换姿结果</h2>
        {isSignedIn ? (
          <PreparationNotice workspace={workspace} />
        ) : (
          <StatusChip label="未登录 · 仅预览界面" />
        )}
      </header>
      <ReviewNotice workspace={workspace} />
      <div ref={scroller} className={styles.scroller} data-scroller>
        {cards.length > 0 && <PoseTaskCards cards={cards} workspace={workspace} onPreview={setPreview} />}
        {cards.length === 0 && !shownTaskId && (
          <EmptyState
            alone
            className={styles.empty}
            icon={PersonStanding}
            title="成品将在这里显示"
            text="上传模特图并选择姿势后，生成结果会显示在这里。"
          />
        )}
        <div ref={shown} hidden={!shownTaskId}>
          <ShownPoseTask workspace={workspace} onPreview={setPreview} />
        </div>
        <PoseHistory
          workspace={workspace}
          onPick={(taskId) => workspace.history.select(taskId).then(revealShown)}
        />
      </div>
      {preview && (
        <PoseResultPreviewDialog request={preview} workspace={workspace} onClose={() => setPreview(null)} />
      )}
    </>
  );
}
