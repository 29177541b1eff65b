import { type OrderOutcome, type ReportedOrder, reportOrders } from '../../base/reportOrders';
import { surroundings } from '../../base/surroundings';
import { withAllPoses } from '../pose-receipts/poseGenerationTasks';
import type { GenerationTask } from '../records/GenerationTask';
import { loadGenerationTasks, TASK_STORE_CHANGE_EVENT } from '../records/generationTaskStore';
import { taskKindLabel } from '../records/recordLabels';
import { type RequestStage, stageOf } from '../records/requestStage';
import { cardState, stateText } from './cardState';

const OPEN_STEPS: { readonly [stage in RequestStage]?: ReportedOrder['step'] } = {
  preparing: 'preparing',
  unanswered: 'unanswered',
  running: 'running',
  saving: 'finishing',
};

function outcomeOf(task: GenerationTask): OrderOutcome {
  const state = cardState(task);
  if (state.step === 'done') return { made: task.resultImages?.length || 1 };
  return state.step === 'cancelled' ? {} : { failure: stateText(state) };
}

/** Leaves out the records of whole presses and sets, which send nothing themselves. */
function withoutParents(tasks: readonly GenerationTask[]): GenerationTask[] {
  const parents = new Set(
    tasks.flatMap(({ id, generationBatchId: batchId, details }) => [
      details?.parentRequestId,
      batchId === id ? undefined : batchId,
    ]),
  );
  const sendsNothing = ({ taskId, generationSubmissionState: state, regenerateRequest }: GenerationTask) =>
    !taskId && !state && !regenerateRequest;
  return tasks.filter((task) => !parents.has(task.id) || !sendsNothing(task));
}

/** A full task list has no room for poses. Those that have ended may be older than the sign-in. */
function openPosesBeside(stored: readonly GenerationTask[]): GenerationTask[] {
  const ids = new Set(stored.map(({ id }) => id));
  return withAllPoses(stored).filter((task) => !ids.has(task.id) && OPEN_STEPS[stageOf(task)]);
}

const reportedTask = (task: GenerationTask): ReportedOrder => ({
  id: task.id,
  partOf: task.details?.结果序号 && task.id.replace(/-\d+$/, ''),
  get label() {
    return taskKindLabel(task);
  },
  step: OPEN_STEPS[stageOf(task)] ?? 'ended',
  outcome: () => outcomeOf(task),
});

/** Announces the orders of every page that keeps them in the task list. Returns the function that ends it. */
export const reportTasks = (): (() => void) =>
  reportOrders({
    subscribe(listener) {
      const { events } = surroundings;
      events.addEventListener(TASK_STORE_CHANGE_EVENT, listener);
      return () => events.removeEventListener(TASK_STORE_CHANGE_EVENT, listener);
    },
    read() {
      const stored = loadGenerationTasks();
      return [...withoutParents(stored), ...openPosesBeside(stored)].map(reportedTask);
    },
  });
