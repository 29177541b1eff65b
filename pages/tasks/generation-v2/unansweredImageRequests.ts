import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { GenerationTask } from '../records/GenerationTask';
import { pageTasks } from '../records/generationTaskStore';
import { REQUEST_NOT_FOUND } from '../records/requestStage';
import { isUnanswered } from '../records/unansweredRequests';
import { readPendingImageRequests } from './imageJournal';
import type { ImageWorkflow } from './imageWorkflows';

/**
 * A page's unanswered requests, from its journal and its cards: with full storage a sent request can lack a card. One
 * that never arrived is left out, or it would block its form for good.
 */
export function unansweredImageRequests(
  businessMode: BusinessMode,
  workflow: ImageWorkflow,
): GenerationTask[] {
  const journal = readPendingImageRequests(businessMode, undefined, workflow);
  const tasks = [...journal, ...pageTasks(workflow.page, businessMode)];
  return [...new Map(tasks.map((task) => [task.id, task])).values()].filter(
    (task) => isUnanswered(task) && task.message !== REQUEST_NOT_FOUND,
  );
}
