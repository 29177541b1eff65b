import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { taskAccountScope } from '../../base/accountScope';
import type { GenerationTask } from '../records/GenerationTask';
import { storedTask } from '../records/generationTaskStore';
import { isPartlyMade } from '../records/requestStage';
import { claimTaskSave } from '../records/taskClaims';
import type { SaveOutcome } from '../saving/saveResults';
import { saveTaskResults } from '../saving/saveTaskResults';
import { picturesOf } from '../saving/taskPictures';

/** Saves all pictures of a finished request again at the user's request. Returns the updated record. */
export async function saveFinishedTask(shown: GenerationTask, folder?: string): Promise<GenerationTask> {
  // It may have been saved from its card since it was shown, into another folder.
  const task = storedTask(shown.id) ?? shown;
  const { id, status, outputDir = '' } = task;
  const images = picturesOf(task);
  if (images.length === 0 || !(folder ?? outputDir).trim()) {
    throw new UserRefusal('当前任务缺少结果或保存目录');
  }
  const release = claimTaskSave(taskAccountScope(task), task);
  if (!release) throw new UserRefusal('正在查询和保存原任务结果');
  const words = ({ complete }: SaveOutcome) => (complete && isPartlyMade(task) ? { status } : {});
  const outcome = await saveTaskResults(task, {}, images, {
    outputDir: folder,
    byUser: true,
    words,
  }).finally(release);
  if (outcome && !outcome.complete) throw new UserRefusal(outcome.failureMessage);
  return storedTask(id) ?? task;
}
