/*
 * Writes the pictures of one finished request to its folder again and puts the outcome into the
 * task record. The checks throw a UserRefusal before anything is handed to the saver; after them
 * the record is stored and returned with whatever message the outcome gives.
 */
import { UserRefusal } from '../../contracts/errors/customerMessage';
import type { GenerationTask } from './GenerationTask';
import { upsertGenerationTask } from './generationTaskStore';
import { isStoredImageList } from './isStoredImageList';
import { type PreparedImages, saveOutcomeMessage, saveResultsForPreview } from './saveResults';
import { displayCount, saveNaming } from './settleImageRequest';

/** Saves all pictures of a finished request once more, since the user asks. Gives the record as it stands then. */
export async function saveFinishedTask(task: GenerationTask): Promise<GenerationTask> {
  const { generationPreparedResultImages: prepared, resultImages = [], outputDir = '', details } = task;
  // The spread makes a new array, so setting processingNotice on it below leaves the record's own
  // list untouched.
  const images: PreparedImages = [...(prepared?.length ? prepared : resultImages)];
  if (images.length === 0 || !outputDir.trim()) throw new UserRefusal('当前任务缺少结果或保存目录');
  // A count of 0 falls back to the number of pictures, so the check then passes.
  if (images.length !== (displayCount(task) || images.length)) {
    throw new UserRefusal('母图结果数量不完整，系统会继续查询原结果');
  }
  images.processingNotice = details?.裁切提示;
  const outcome = await saveResultsForPreview({ ...saveNaming(task, images.length), images, outputDir });
  const shown = isStoredImageList(outcome.previewImages) ? outcome.previewImages : resultImages;
  const saved = { ...task, resultImages: shown, message: saveOutcomeMessage(outcome, '张图片') };
  upsertGenerationTask(saved);
  return saved;
}
