/*
 * Derives two notices from the pose store, and each renders nothing while it has no cause. One
 * warns of a task whose submission may or may not have gone through, so that the user doesn't pay
 * for it twice. The other reports own poses in preparation and lets the user confirm a prepared
 * one, which goes through `workspace.custom`.
 */
import { isQueuedPoseTaskId } from '../../../../contracts/pose/PoseTask';
import { notePress } from '../../../base/pressSeries';
import { useSelector } from '../../../base/useSelector';
import { Button } from '../../../ui/Button';
import { onFirstClick } from '../../../ui/onFirstClick';
import { StatusChip } from '../../../ui/StatusChip';
import { StatusLine } from '../../../ui/StatusLine';
import { posePreparationPhase } from '../../mannequin/MannequinPreparation';
import type { PoseWorkspace } from '../store/createPoseWorkspace';
import type { PoseState } from '../store/PoseState';
import { knownStatuses } from '../store/poseDraft';
import styles from './PoseResultsWall.module.css';
import { requestSuffix } from './ShownPoseTask';

/** A queued task without a known status counts once its query has failed, not while that is on its way. */
function reviewNotice(state: PoseState): string {
  const statuses = knownStatuses(state);
  const isUnanswered = (taskId: string) =>
    state.cards.some((card) => card.mainTaskId === taskId && card.error);
  // A known status decides alone, even when a card of that task carries an error. The error counts
  // just for a task that `knownStatuses` has nothing on.
  const isUnderReview = ({ mainTaskId = '' }) =>
    statuses.has(mainTaskId) ? statuses.get(mainTaskId) === 'submission_unknown' : isUnanswered(mainTaskId);
  // A journal entry without a queued task id is left out here; it can still be found through the
  // history.
  const queued = state.journal.filter(({ mainTaskId }) => isQueuedPoseTaskId(mainTaskId));
  // History entries come first, so they win over queued ones. With two tasks under review the
  // notice names the first, and the second appears once the first no longer matches.
  const taskId = [...state.history, ...queued].find(isUnderReview)?.mainTaskId;
  if (!taskId) return '';
  return `原任务 ${taskId}${requestSuffix(state, taskId)} 提交状态待人工核查。重新选择素材生成可能与原任务重复扣点；请联系客服核对，勿重复生成。`;
}

export function ReviewNotice({ workspace }: { workspace: PoseWorkspace }) {
  const notice = useSelector(workspace, reviewNotice);
  if (!notice) return null;
  return (
    <section aria-label="原换姿任务待核查">
      <StatusLine tone="warning" message={notice} />
    </section>
  );
}

/** The own poses that are still being converted, and the explicit confirmation of a prepared one. */
export function PreparationNotice({ workspace }: { workspace: PoseWorkspace }) {
  // `count` includes the prepared poses, while `canConfirm` needs just one of them to be ready:
  // three entries with one ready show the count 3 and the button together. An overdue preparation
  // replaces the count with a warning but leaves the button in place.
  const { count, isOverdue, canConfirm, busy } = useSelector(workspace, (state) => ({
    count: state.preparations.length,
    isOverdue: state.hasOverduePreparation,
    canConfirm: state.preparations.some((entry) => posePreparationPhase(entry) === 'ready'),
    busy: state.busy,
  }));
  if (count === 0) return null;
  return (
    <div className={styles.preparations}>
      <StatusChip
        bare
        tone={isOverdue ? 'warning' : 'working'}
        label={isOverdue ? '部分姿势处理超时，其他姿势可继续使用' : `${count} 张姿势正在处理`}
      />
      {canConfirm && (
        <Button
          size="small"
          disabled={busy}
          onClickCapture={notePress}
          // Each press confirms and pays for the next pose.
          onClick={onFirstClick(() => workspace.custom.confirmPreparedPose())}
        >
          确认转换（预计 0.30 点，实际扣点以最终结果为准）
        </Button>
      )}
    </div>
  );
}
