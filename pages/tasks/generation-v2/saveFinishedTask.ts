import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { taskAccountScope } from '../../base/accountScope';
import type { GenerationTask } from '../records/GenerationTask';
import { storedTask } from '../records/generationTaskStore';
import { claimTaskSave } from '../records/taskClaims';
import type { PreparedImages, SaveOutcome } from '../saving/saveResults';
import { saveTaskResults } from '../saving/saveTaskResults';
import { displayCount } from './settleImageRequest';

/** Saves all pictures of a finished request again at the user's request. Returns the updated record. */
export async function saveFinishedTask(shown: GenerationTask): Promise<GenerationTask> {
  // It may have been saved from its card since it was shown, into another folder.
  const task = storedTask(shown.id) ?? shown;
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
  await saveTaskResults(task, {}, images, { byUser: true, byPage: true, words }).finally(release);
  return storedTask(id) ?? task;
}
