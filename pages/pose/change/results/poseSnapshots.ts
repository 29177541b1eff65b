import {
  isPoseTaskInGoodStanding,
  POSE_FAILURE_STATUSES,
  POSE_SUCCESS_STATUSES,
  POSE_TERMINAL_STATUSES,
  type PoseSubTask,
  type PoseTask,
} from '../../../../contracts/pose/PoseTask';

export const hasPoseResult = (item: PoseSubTask): boolean =>
  Boolean(item.resultAccessPath || item.genericResultUrl);

export const poseResultsOf = (task: PoseTask | undefined): PoseSubTask[] =>
  task?.subTasks.filter(hasPoseResult) ?? [];

/** Two snapshots with equal signatures show the same results. A generic address is signed anew at each query. */
export const poseResultSignature = ({ mainTaskId, subTasks }: PoseTask): string =>
  JSON.stringify([
    mainTaskId,
    ...subTasks.map((item) => [
      item.subTaskId,
      item.attemptCount,
      item.resultAccessPath,
      Boolean(item.genericResultUrl),
    ]),
  ]);

/** Whether a result may be shown large. */
export const isPoseResultViewable = (task: PoseTask, item: PoseSubTask): boolean =>
  hasPoseResult(item) &&
  isPoseTaskInGoodStanding(task) &&
  !POSE_FAILURE_STATUSES.has(item.status) &&
  item.status !== 'needs_reconcile';

/** Polling ends once the task is terminal and each of its successful outputs has a result. */
export const isPoseTaskFinished = ({ status, subTasks }: PoseTask): boolean =>
  POSE_TERMINAL_STATUSES.has(status) &&
  subTasks.every((item) => !POSE_SUCCESS_STATUSES.has(item.status) || hasPoseResult(item));

/** By how much the attempt count of each output has changed. */
const attemptChanges = (stored: PoseTask, incoming: PoseTask): number[] =>
  incoming.subTasks.flatMap(({ subTaskId, attemptCount }) => {
    const before = stored.subTasks.find((item) => item.subTaskId === subTaskId)?.attemptCount ?? 0;
    return typeof attemptCount === 'number' ? [attemptCount - before] : [];
  });

export const hasNewerAttempt = (stored: PoseTask, incoming: PoseTask): boolean =>
  attemptChanges(stored, incoming).some((change) => change > 0);

const hasOlderAttempt = (stored: PoseTask, incoming: PoseTask): boolean =>
  attemptChanges(stored, incoming).some((change) => change < 0);

const losesResults = (stored: PoseTask, incoming: PoseTask) =>
  stored.subTasks.some(hasPoseResult) && !incoming.subTasks.some(hasPoseResult);

/** Whether a snapshot of the same task arrived late and must be ignored. */
export function isStalePoseTaskSnapshot(stored: PoseTask, incoming: PoseTask): boolean {
  if (hasOlderAttempt(stored, incoming)) return true;
  if (hasNewerAttempt(stored, incoming) || POSE_TERMINAL_STATUSES.has(incoming.status)) return false;
  if (POSE_TERMINAL_STATUSES.has(stored.status)) return true;
  return (
    stored.status === 'quality_pending' &&
    (incoming.status !== stored.status || losesResults(stored, incoming))
  );
}

/** A running task keeps the results that it has shown already. */
export function mergePoseTaskSnapshot(stored: PoseTask, incoming: PoseTask): PoseTask {
  const isSameAttempt = !hasNewerAttempt(stored, incoming) && !POSE_TERMINAL_STATUSES.has(incoming.status);
  return isSameAttempt && losesResults(stored, incoming)
    ? { ...incoming, subTasks: stored.subTasks }
    : incoming;
}
