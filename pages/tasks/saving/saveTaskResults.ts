import { failureMessage } from '../../../contracts/errors/failureMessage';
import { clientBusinessMode } from '../../../contracts/values/businessMode';
import { isLocalPreviewAsset } from '../../../contracts/values/localReferences';
import { initialOutputDir } from '../../api/outputFolders';
import { taskAccountScope } from '../../base/accountScope';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { type GenerationTask, isUnsaved } from '../records/GenerationTask';
import { patchGenerationTask } from '../records/generationTaskStore';
import { isAt } from '../records/requestStage';
import { cacheResultImages } from '../records/resultImageCache';
import { batchLineFiles } from './batchLineFiles';
import { detailsAfterTry, meansSourceLost } from './detailsAfterTry';
import { restoredTaskChanges } from './restoredTaskChanges';
import { isResultSavePaused, saveResultOnce } from './saveResultOnce';
import {
  failedSave,
  type PreparedImages,
  recordedSavedPaths,
  resultFileNaming,
  type ShownSaveOutcome,
  saveResultsForPreview,
} from './saveResults';
import { availablePictures, cutWhole } from './taskPictures';

export interface SaveOptions {
  /** The record's own folder without one. */
  outputDir?: string;
  /** A manual save: runs now, and writes the files of a finished request once more. */
  byUser?: boolean;
  /** Of the files; the page's name for them without one. */
  baseName?: string;
}

const outputDirOf = ({ page = 'product', businessMode, outputDir }: GenerationTask): string =>
  outputDir || initialOutputDir(page, clientBusinessMode(businessMode));

export function resultBaseName(task: GenerationTask): string {
  const { page = 'product', businessMode } = task;
  const own = batchLineFiles(task)?.baseName;
  return own ?? (page === 'video' ? 'Orvanta-视频' : `${clientBusinessMode(businessMode)}_${page}`);
}

const saveKey = (task: GenerationTask, outputDir: string): string =>
  JSON.stringify([taskAccountScope(task), task.id, outputDir]);

/** While an incomplete save waits to retry, there is no need to query the results again. */
export const isTaskSavePaused = (task: GenerationTask): boolean =>
  isResultSavePaused(saveKey(task, outputDirOf(task)));

/**
 * Writes the files of a request once, for all that save it: its page, the recovery, the history and its card. A retry
 * writes only the missing ones. Never throws, and leaves the record alone.
 */
export async function saveOnce(
  task: GenerationTask,
  images: PreparedImages,
  { outputDir = outputDirOf(task), byUser = false, baseName = resultBaseName(task) }: SaveOptions = {},
): Promise<ShownSaveOutcome> {
  const { id, details } = task;
  const anew = byUser && isAt(task, 'saved');
  const target = {
    outputDir,
    baseName,
    onceFor: id,
    saveAgain: anew,
    ...resultFileNaming(task, images.length),
  };
  const tiles = new Set(images.filter(isLocalPreviewAsset));
  const outcome = await saveResultOnce(
    saveKey(task, outputDir),
    async (savedPaths) => {
      try {
        const available = await availablePictures(task, images, savedPaths);
        for (const image of available) if (isLocalPreviewAsset(image)) tiles.add(image);
        return await saveResultsForPreview({ ...target, images: available, savedPaths });
      } catch (error) {
        return {
          ...failedSave(images, savedPaths, error),
          isSourceLost: meansSourceLost(failureMessage(error).reason),
        };
      }
    },
    { savedPaths: recordedSavedPaths(task, outputDir, images.length), byUser, anew },
  );
  // The host removes none but tiles.
  if (outcome.complete && tiles.size > 0) orvanta.removeTiles([...tiles]).catch(() => {});
  return { ...outcome, processingNotice: outcome.processingNotice ?? details?.裁切提示 };
}

/**
 * Saves a finished request's pictures, and notes in its record what became of them. An automatic retry keeps the status
 * until it makes progress. Returns nothing when the account has changed meanwhile.
 */
export async function saveTaskResults(
  task: GenerationTask,
  reply: unknown,
  results: PreparedImages,
  options: SaveOptions & {
    /** Overrides the record's default texts. */
    words?: (outcome: ShownSaveOutcome) => Partial<GenerationTask>;
  } = {},
): Promise<ShownSaveOutcome | null> {
  const { id, taskId, resultIndex } = task;
  const { outputDir = outputDirOf(task), byUser, words } = options;
  const owner = taskAccountScope(task);
  const isCurrent = makeScopeGuard(owner);
  if (!isCurrent()) return null;
  const images = await cutWhole(task, results);
  const outcome = await saveOnce(task, images, { ...options, outputDir });
  if (!isCurrent()) return null;
  // A copy that fails doesn't undo the first save.
  if (byUser && !outcome.complete && isAt(task, 'saved')) return outcome;
  cacheResultImages(id, outcome.previewImages, owner);
  if (taskId && resultIndex === undefined) cacheResultImages(taskId, outcome.previewImages, owner);
  const noted = recordedSavedPaths(task, outputDir, images.length);
  const details = detailsAfterTry(task, outcome.isSourceLost);
  const isNews =
    byUser ||
    outcome.complete ||
    outcome.savedPaths.some((path) => path !== '' && !noted.includes(path)) ||
    details !== (task.details ?? details);
  if (isNews || !isUnsaved(task)) {
    const changes = restoredTaskChanges({ ...task, details }, reply, outputDir, outcome);
    patchGenerationTask(id, { ...changes, ...words?.(outcome) });
  }
  return outcome;
}
