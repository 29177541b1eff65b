import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isTaskDone } from '../../../contracts/errors/taskStatusWords';
import { taskAccountScope } from '../../base/accountScope';
import type { GenerationTask } from '../records/GenerationTask';
import { storedTask, upsertGenerationTask } from '../records/generationTaskStore';
import { claimTaskSave } from '../records/taskClaims';
import type { PreparedImages, SaveOutcome } from '../saving/saveResults';
import { saveTaskResults } from '../saving/saveTaskResults';
import { displayCount } from './settleImageRequest';

/** Saves all pictures of a finished request again at the user's request. Returns the updated record. */
export async function saveFinishedTask(shown: GenerationTask, folder?: string): Promise<GenerationTask> {
  // It may have been saved from its card since it was shown, into another folder.
  const stored = storedTask(shown.id) ?? shown;
  const task = folder ? { ...stored, outputDir: folder } : stored;
  const { id, status, generationPreparedResultImages: prepared, resultImages = [], outputDir = '' } = task;
  const images: PreparedImages = [...(prepared?.length ? prepared : resultImages)];
  if (images.length === 0 || !outputDir.trim()) throw new UserRefusal('当前任务缺少结果或保存目录');
  if (images.length !== (displayCount(task) || images.length)) {
    throw new UserRefusal('母图结果数量不完整，系统会继续查询原结果');
  }
  images.processingNotice = task.details?.裁切提示;
  const release = claimTaskSave(taskAccountScope(task), task);
  if (!release) throw new UserRefusal('正在查询和保存原任务结果');
  const words = ({ complete }: SaveOutcome) => (complete && status === '部分完成' ? { status } : {});
  const outcome = await saveTaskResults(task, {}, images, { byUser: true, byPage: true, words }).finally(
    release,
  );
  // A failed copy of a pose picture doesn't undo its first save.
  if (outcome && !outcome.complete && stored.page === 'pose_generation' && isTaskDone(status)) {
    upsertGenerationTask(stored);
    throw new UserRefusal(outcome.failureMessage);
  }
  return storedTask(id) ?? task;
}
