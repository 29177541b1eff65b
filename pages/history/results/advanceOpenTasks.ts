import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import { resultUrlsFromResponse, taskStatusFromResponse } from '../../api/taskReply';
import { pointsOf } from '../../tasks/legacy/followTask';
import { settleLegacyTask } from '../../tasks/legacy/settleLegacyTask';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { loadGenerationTasks, storedTask } from '../../tasks/records/generationTaskStore';
import { stageOf } from '../../tasks/records/requestStage';
import { TaskUnderway } from '../../tasks/records/TaskUnderway';
import { isLeftToRunner } from '../resave/isLeftToRunner';
import type { ResaveContext } from '../resave/ResaveContext';
import { isGpt25Task } from '../resave/resaveGpt25Task';
import { queryStoredTask, resaveLocalTask } from '../resave/resaveLocalTask';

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
  const stored = storedTask(task.id);
  // The user may have saved it from its card meanwhile.
  if (!context.isCurrent() || !stored || !isOpen(stored)) return;
  const status = taskStatusFromResponse(reply, '');
  const hasEnded = isTaskDone(status) || isTaskFailed(status);
  if (hasEnded || (!status && resultUrlsFromResponse(reply).length > 0)) {
    return settleLegacyTask(underway, reply);
  }
  // The recovery tells how far it is. With two writers, the card's progress would go back and forth.
  underway.note(pointsOf(reply, task));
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
