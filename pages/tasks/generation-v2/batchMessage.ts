import type { GenerationTask } from '../records/GenerationTask';
import { loadGenerationTasks } from '../records/generationTaskStore';
import { isAt } from '../records/requestStage';

const savedFiles = ({ details }: GenerationTask): number =>
  (details?.已保存路径 ?? '').split('\n').filter(Boolean).length;

const batchOf = ({ generationBatchId }: GenerationTask): GenerationTask[] =>
  loadGenerationTasks().filter((task) => task.generationBatchId === generationBatchId);

/** One failed picture among others is reported by its own card. */
export const hasBatchFailed = (task: GenerationTask): boolean =>
  batchOf(task).every((each) => isAt(each, 'failed'));

/** The page's message for a result. Each request of a batch counts its own pictures, so here they are added up. */
export function batchMessage(result: GenerationTask): string | undefined {
  const { message } = result;
  if (!isAt(result, 'saved')) return message;
  const batch = batchOf(result);
  const saved = batch.reduce((count, task) => count + savedFiles(task), 0);
  return batch.length > 1 && saved > 0 ? `已自动保存 ${saved} 张图片` : message;
}
