/*
 * Shows the one task that `shownTaskId` points to, with a tile per sub-task and the warnings that
 * apply to the whole task. Everything comes from a single selector, and nothing is rendered until
 * the task has arrived in `tasks`. Saving works on the task, not on a tile, so the tiles share one
 * action and one saving state. `requestSuffix` is exported because the review notice words its
 * task reference in the same way.
 */
import { poseStatusLabel, poseWireRequestId } from '../../../../contracts/pose/PoseTask';
import { useSelector } from '../../../base/useSelector';
import { Collapsible } from '../../../ui/Collapsible';
import { StatusLine } from '../../../ui/StatusLine';
import { poseResultsOf } from '../results/poseSnapshots';
import type { PoseWorkspace } from '../store/createPoseWorkspace';
import type { PoseState } from '../store/PoseState';
import styles from './PoseResultsWall.module.css';
import { type OpenPosePreview, PoseTile } from './PoseTile';
import { pointLines, poseSubTaskView, SUPPORT_ADVICE, UNVERIFIED_NOTE } from './poseCardView';

/**
 * Used when the sub-task has no warning text of its own; an empty text counts as none.
 */
const UNMATCHED_POSE_WARNING = '该描述暂无匹配姿势，姿势可能不稳定';

/** " · 请求 …" for support to find the task by, when the request id is known. */
export function requestSuffix(
  { history, journal }: Pick<PoseState, 'history' | 'journal'>,
  taskId: string,
): string {
  // The journal is the fallback for a task that the history doesn't list, or lists without a
  // request id.
  const entry = journal.find(({ mainTaskId }) => mainTaskId === taskId);
  const listed = history.find(({ mainTaskId }) => mainTaskId === taskId)?.clientRequestId;
  // The id from the history is used as it stands, while the journal's own id first goes through
  // `poseWireRequestId`. If neither exists, the result is '' and can be appended without a check.
  const requestId = listed ?? (entry && poseWireRequestId(entry.body.clientRequestId));
  return requestId ? ` · 请求 ${requestId}` : '';
}

/** A single text request, or the task that was picked from the history. */
export function ShownPoseTask({
  workspace,
  onPreview,
}: {
  workspace: PoseWorkspace;
  onPreview: OpenPosePreview;
}) {
  const { task, isSaving, busy, request } = useSelector(workspace, (state) => ({
    task: state.tasks[state.shownTaskId],
    isSaving: Boolean(state.saves[state.shownTaskId]?.isSaving),
    busy: state.busy,
    request: requestSuffix(state, state.shownTaskId),
  }));
  // An id without a loaded task ends here, so the code below can rely on `task`.
  if (!task) return null;
  const { mainTaskId, status, subTasks } = task;
  // Applies to text requests alone. The first unmatched sub-task supplies the warning, so several
  // of them still give one line.
  const unmatched = task.mode === 'text' && subTasks.find((item) => item.poseMatchStatus === 'unmatched');

  return (
    <div className={styles.shown}>
      <Collapsible title="历史任务详情">
        {[`任务 ${mainTaskId} · ${poseStatusLabel(status)}`, ...pointLines(task)].map((line) => (
          <p key={line} className={styles.line}>
            {line}
          </p>
        ))}
      </Collapsible>
      {status === 'submission_unknown' && (
        <StatusLine tone="warning" message={`任务 ${mainTaskId}${request}${SUPPORT_ADVICE}`} />
      )}
      {unmatched && (
        <section aria-label="姿势匹配提醒">
          <StatusLine tone="warning" message={unmatched.poseWarning || UNMATCHED_POSE_WARNING} />
        </section>
      )}
      {status === 'quality_pending' && poseResultsOf(task).length > 0 && (
        <StatusLine tone="neutral" message={UNVERIFIED_NOTE} />
      )}
      <div className={styles.grid}>
        {subTasks.map((item, index) => (
          <PoseTile
            key={item.subTaskId}
            api={workspace.api}
            task={task}
            view={poseSubTaskView(task, item)}
            title={`第 ${index + 1} 张`}
            image={{ alt: `换姿结果 ${index + 1}`, label: `查看第${index + 1}张结果` }}
            save={{
              label: '保存结果',
              isSaving,
              isSaved: workspace.saving.isSaved(mainTaskId),
              disabled: busy,
              run: workspace.saving.saveCurrentPoseTask,
            }}
            onPreview={onPreview}
          />
        ))}
      </div>
    </div>
  );
}
