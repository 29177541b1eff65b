import { clientBusinessMode } from '../../../contracts/values/businessMode';
import { initialOutputDir } from '../../api/outputFolders';
import { taskAccountScope } from '../../base/accountScope';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { type GenerationTask, isUnsaved } from '../records/GenerationTask';
import { patchGenerationTask } from '../records/generationTaskStore';
import { cacheResultImages } from '../records/resultImageCache';
import { restoredTaskChanges } from './restoredTaskChanges';
import { isResultSavePaused, saveResultOnce } from './saveResultOnce';
import {
  type PreparedImages,
  recordedSavedPaths,
  resultFileNaming,
  type ShownSaveOutcome,
  saveResultsForPreview,
} from './saveResults';

export interface TaskSaveOptions {
  /** For a record that names no folder. */
  outputDir?: string;
  /** A manual save: runs now and saves all pictures. */
  byUser?: boolean;
}

/** A request's output folder, and the key that all its savers share. */
function savePlace(task: GenerationTask, fallbackDir = '') {
  const { id, page = 'product' } = task;
  const owner = taskAccountScope(task);
  const businessMode = clientBusinessMode(task.businessMode);
  const outputDir = task.outputDir || fallbackDir || initialOutputDir(page, businessMode);
  const key = JSON.stringify([owner, businessMode, page, id, outputDir]);
  return { owner, page, businessMode, outputDir, key };
}

/** While an incomplete save waits to retry, there is no need to query the results again. */
export const isTaskSavePaused = (task: GenerationTask, outputDir?: string): boolean =>
  isResultSavePaused(savePlace(task, outputDir).key);

/**
 * Saves a finished request's pictures once, for page and recovery alike, and records the paths. An automatic retry
 * saves only the missing files and keeps the status until it makes progress. Returns nothing when the account has
 * changed meanwhile.
 */
export async function saveTaskResults(
  task: GenerationTask,
  reply: unknown,
  images: PreparedImages,
  options: TaskSaveOptions & {
    /** Set when the page itself polls the request: the files get the page's names. */
    byPage?: boolean;
    /** Overrides the record's default texts. */
    words?: (outcome: ShownSaveOutcome) => Partial<GenerationTask>;
    /** Runs before the task list is written, for a journal that must not know less than the list. */
    onSaved?: (outcome: ShownSaveOutcome) => void;
  } = {},
): Promise<ShownSaveOutcome | null> {
  const { id, taskId, resultIndex, resultFiles } = task;
  const { byUser = false, byPage = false, words } = options;
  const { owner, page, businessMode, outputDir, key } = savePlace(task, options.outputDir);
  const isCurrent = makeScopeGuard(owner);
  if (!isCurrent()) return null;
  const usualName = page === 'video' ? 'Orvanta-视频' : `${businessMode}_${page}`;
  const isNamedAnew = !byPage && page !== 'video';
  const request = {
    images,
    outputDir,
    onceFor: id,
    saveAgain: byUser,
    baseName: `${resultFiles?.baseName ?? usualName}${isNamedAnew ? '_recovered' : ''}`,
    ...resultFileNaming(task, images.length),
  };
  const noted = recordedSavedPaths(task, outputDir, images.length);
  const outcome = await saveResultOnce(
    key,
    (savedPaths) => saveResultsForPreview({ ...request, savedPaths }),
    { savedPaths: noted, byUser },
  );
  if (!isCurrent()) return null;
  options.onSaved?.(outcome);
  cacheResultImages(id, outcome.previewImages, owner);
  if (taskId && resultIndex === undefined) cacheResultImages(taskId, outcome.previewImages, owner);
  const isNews = byUser || outcome.complete || outcome.savedCount > noted.filter(Boolean).length;
  if (isNews || !isUnsaved(task)) {
    patchGenerationTask(id, { ...restoredTaskChanges(task, reply, outputDir, outcome), ...words?.(outcome) });
  }
  return outcome;
}
