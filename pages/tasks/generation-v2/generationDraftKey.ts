import type { GenerationTask } from '../records/GenerationTask';
import { stageOf } from '../records/requestStage';
import { isSent } from './PendingImageRequest';

/** `details.generationDraftKey` names what the requests of one order share. */
export const pendingTasksForDraft = <Task extends GenerationTask>(
  tasks: readonly Task[],
  draftKey: string,
): Task[] => tasks.filter((task) => task.details?.generationDraftKey === draftKey);

/** Whether a request of this form may still be running. */
export const draftHasSentRequest = (tasks: readonly GenerationTask[], draftKey: string): boolean =>
  pendingTasksForDraft(tasks, draftKey).some((task) => isSent(task) && stageOf(task) !== 'missing');
