import { isTaskDone } from '../../../contracts/errors/taskStatusWords';
import { currentAccountScope } from '../../base/accountScope';
import { storedTask } from '../records/generationTaskStore';
import type { SaveOutcome } from '../saving/saveResults';
import { mergePendingImageRequests, readPendingImageRequests } from './imageJournal';
import { pendingWorkflowForTask } from './imageWorkflows';
import { SAVE_FAILED } from './PendingImageRequest';

/**
 * For a request that is still open in its page's journal because its pictures could not be saved, and whose user has
 * saved them now from its card: else the page would save them again, into the folder that failed.
 */
export function recordSaveInJournal(id: string, { savedPaths }: SaveOutcome): void {
  const task = storedTask(id);
  const workflow = task && pendingWorkflowForTask(task);
  // Full storage can have kept the save from the card, which then knows less than the journal.
  if (!workflow || task.details?.已保存路径 !== savedPaths.join('\n')) return;
  const { businessMode, outputDir = '', resultImages, message, status, details } = task;
  const scope = currentAccountScope();
  try {
    const entry = readPendingImageRequests(businessMode, scope, workflow).find((open) => open.id === id);
    if (!entry) return;
    const word = isTaskDone(status) ? status : SAVE_FAILED;
    const saved = { ...entry, outputDir, resultImages, message, status: word, details };
    mergePendingImageRequests(businessMode, [saved], scope, workflow);
  } catch {
    // No room for the note: the page makes copies, and nothing is lost.
  }
}
