import { currentAccountScope } from '../../base/accountScope';
import { storedTask } from '../records/generationTaskStore';
import { isAt } from '../records/requestStage';
import type { SaveOutcome } from '../saving/saveResults';
import { mergePendingImageRequests, readPendingImageRequests } from './imageJournal';
import { pendingWorkflowForTask } from './imageWorkflows';
import { SAVE_FAILED } from './PendingImageRequest';

/**
 * Records a manual save from a card in the journal, for a request still open there after a failed save. Otherwise
 * the page would save the pictures again, into the folder that failed.
 */
export function recordSaveInJournal(id: string, { savedPaths }: SaveOutcome): void {
  const task = storedTask(id);
  const workflow = task && pendingWorkflowForTask(task);
  // With full storage the card's record can be older than the journal entry.
  if (!workflow || task.details?.已保存路径 !== savedPaths.join('\n')) return;
  const { businessMode, outputDir = '', resultImages, message, reason, status, details } = task;
  const scope = currentAccountScope();
  try {
    const entry = readPendingImageRequests(businessMode, scope, workflow).find((open) => open.id === id);
    if (!entry) return;
    const word = isAt(task, 'saved') ? status : SAVE_FAILED;
    const saved = { ...entry, outputDir, resultImages, message, reason, status: word, details };
    mergePendingImageRequests(businessMode, [saved], scope, workflow);
  } catch {
    // Storage is full: the page will save copies, and nothing is lost.
  }
}
