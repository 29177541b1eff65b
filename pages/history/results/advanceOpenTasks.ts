import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import { resultUrlsFromResponse, taskStatusFromResponse } from '../../api/taskReply';
import { pointsOf } from '../../tasks/legacy/followTask';
import { settleLegacyTask } from '../../tasks/legacy/settleLegacyTask';
import { loadLegacyPending } from '../../tasks/pose-receipts/legacyJournal';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { loadGenerationTasks, storedTask } from '../../tasks/records/generationTaskStore';
import { stageOf } from '../../tasks/records/requestStage';
import { TaskUnderway } from '../../tasks/records/TaskUnderway';
import { statusFromService, statusProgress } from '../../tasks/records/taskDisplay';
import { restoreCompletedStoredTask } from '../../tasks/saving/sliceResults';
import { type ResaveContext, withSaveClaim } from '../resave/ResaveContext';
import { isGpt25Task } from '../resave/resaveGpt25Task';
import { queryStoredTask, resaveLocalTask } from '../resave/resaveLocalTask';

/** The pose and outfit runner saves what its journal holds. An unreadable journal may hold anything. */
function isLeftToRunner({ id, page, businessMode }: GenerationTask): boolean {
  if (page !== 'pose_generation' && page !== 'outfit_batch') return false;
  try {
    return loadLegacyPending(businessMode, undefined, page).some((entry) => entry.id === id);
  } catch {
    return true;
  }
}

function isOpen(task: GenerationTask): boolean {
  const { taskId } = task;
  if (!taskId || taskId.startsWith('pvideo_')) return false;
  return ['running', 'saving'].includes(stageOf(task)) && !isLeftToRunner(task);
}

async function advance(context: ResaveContext, underway: TaskUnderway): Promise<unknown> {
  const { task } = underway;
  if (isGpt25Task(task) || (task.generationRoute && task.generationTerminalReceipt)) {
    return resaveLocalTask(context, task);
  }
  const reply = await queryStoredTask(context, task);
  // The user may have saved it from its card meanwhile.
  const isStillWanted = () => context.isCurrent() && isOpen(storedTask(task.id) ?? { ...task, taskId: '' });
  if (!isStillWanted()) return;
  const status = taskStatusFromResponse(reply, '');
  if (isTaskDone(status) || (!status && resultUrlsFromResponse(reply).length > 0)) {
    return withSaveClaim(task, () => restoreCompletedStoredTask(task, reply, { isStillWanted }));
  }
  underway.note(pointsOf(reply, task));
  // Some models charge for the pictures that a failed task has delivered, and those are saved.
  if (isTaskFailed(status)) return settleLegacyTask(underway, reply);
  const word = statusFromService(status);
  underway.note({ status: word, progress: statusProgress(word, task.progress), message: word });
}

/** Queries each unfinished task that no page is working on, once, and saves those that have finished. */
export async function advanceOpenTasks(context: ResaveContext): Promise<void> {
  const ids = loadGenerationTasks()
    .filter((task) => task.businessMode === context.businessMode && isOpen(task))
    .map(({ id }) => id);
  for (const id of ids) {
    if (!context.isCurrent()) return;
    const task = storedTask(id);
    if (!task || !isOpen(task)) continue;
    const underway = new TaskUnderway(task);
    if (!underway.claim()) continue;
    // The next refresh retries a failed step.
    await advance(context, underway).catch(() => {});
    underway.release();
  }
}
