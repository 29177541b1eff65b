import { isTaskDone } from '../../../contracts/errors/taskStatusWords';
import type { GenerationTask } from '../records/GenerationTask';
import { loadGenerationTasks } from '../records/generationTaskStore';

const savedFiles = ({ details }: GenerationTask): number =>
  (details?.已保存路径 ?? '').split('\n').filter(Boolean).length;

/** The page's message for a result. Each request of a batch counts its own pictures, so here they are added up. */
export function batchMessage({ generationBatchId, status, message }: GenerationTask): string | undefined {
  if (!isTaskDone(status)) return message;
  const batch = loadGenerationTasks().filter((task) => task.generationBatchId === generationBatchId);
  const saved = batch.reduce((count, task) => count + savedFiles(task), 0);
  return batch.length > 1 && saved > 0 ? `已自动保存 ${saved} 张图片` : message;
}
