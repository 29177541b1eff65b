/*
 * Renders the tasks that the store lists as past ones and reports a press on a row through
 * `onPick`; the parent decides what opening a task means. A row combines the list entry with the
 * live task in `tasks`, so polling can move a status on while the list itself stays as it was
 * read. Whether older tasks can be loaded depends on `historyCursor`, and the button for it is
 * locked while the workspace is busy or a page is loading.
 */
import { ChevronRight } from 'lucide-react';
import {
  POSE_CHANGE_MODES,
  POSE_FAILURE_STATUSES,
  POSE_SUCCESS_STATUSES,
  poseStatusLabel,
} from '../../../../contracts/pose/PoseTask';
import { localDateTimeText, parseServerTime } from '../../../../contracts/values/stamps';
import { useSelector } from '../../../base/useSelector';
import { Button } from '../../../ui/Button';
import { StatusChip } from '../../../ui/StatusChip';
import type { Tone } from '../../../ui/Tone';
import type { PoseWorkspace } from '../store/createPoseWorkspace';
import styles from './PoseResultsWall.module.css';

/** Without the seconds. */
const timeText = (createdAt = '') =>
  parseServerTime(createdAt) ? localDateTimeText(createdAt).slice(0, -3) : createdAt;

/**
 * A status that is in neither set and isn't `submission_unknown` comes out as 'working', so a
 * status new to this client looks unfinished, not failed.
 */
function statusTone(status: string): Tone {
  if (POSE_SUCCESS_STATUSES.has(status)) return 'success';
  if (POSE_FAILURE_STATUSES.has(status)) return 'error';
  return status === 'submission_unknown' ? 'warning' : 'working';
}

export function PoseHistory({
  workspace,
  onPick,
}: {
  workspace: PoseWorkspace;
  onPick: (taskId: string) => void;
}) {
  const { history, historyCursor, tasks, shownTaskId, isLocked } = useSelector(workspace, (state) => ({
    history: state.history,
    historyCursor: state.historyCursor,
    tasks: state.tasks,
    shownTaskId: state.shownTaskId,
    isLocked: state.busy || state.isLoadingMore,
  }));
  // An empty list with a cursor still renders, without the heading, because the button is then the
  // way to reach the older tasks.
  if (history.length === 0 && !historyCursor) return null;
  return (
    <section className={styles.history} aria-label="云端历史任务">
      {history.length > 0 && <h3>云端历史任务</h3>}
      <ul>
        {history.map(({ mainTaskId, clientRequestId, createdAt, count = 1, mode, status: listed }) => {
          // The list is read once, while the task's own polling goes on.
          const status = tasks[mainTaskId]?.status ?? listed;
          // These two ids are what support needs to trace a task whose submission has no known
          // outcome. A missing request id leaves a falsy element here, which the filter below
          // removes.
          const review =
            status === 'submission_unknown'
              ? [`任务 ${mainTaskId}`, clientRequestId && `请求 ${clientRequestId}`]
              : [];
          // A mode without a matching entry gives undefined and is dropped too, so no separator is
          // left dangling. With task t1, no request id and an unmatched mode, the row ends in " ·
          // 任务 t1".
          const rest = [...review, POSE_CHANGE_MODES.find(({ id }) => id === mode)?.label].filter(Boolean);
          return (
            <li key={mainTaskId}>
              <button
                type="button"
                aria-current={mainTaskId === shownTaskId || undefined}
                onClick={() => onPick(mainTaskId)}
              >
                <span>
                  <b>{timeText(createdAt)}</b> · {count} 张 ·{' '}
                  <StatusChip bare label={poseStatusLabel(status)} tone={statusTone(status)} />
                  {rest.map((part) => ` · ${part}`).join('')}
                </span>
                <ChevronRight aria-hidden />
              </button>
            </li>
          );
        })}
      </ul>
      {historyCursor && (
        <Button disabled={isLocked} onClick={workspace.history.loadMorePoseHistory}>
          加载更多历史任务
        </Button>
      )}
    </section>
  );
}
