import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { GenerationTask } from '../records/GenerationTask';

/** Older records of the image page name their result within the task id: "image_1#2". */
export function normalizeStoredTaskForRecovery(task: GenerationTask): GenerationTask {
  const [, taskId, number] = /^(.*)#([1-9]\d*)$/.exec(task.taskId ?? '') ?? [];
  const isOlder = task.page === 'multi_image' && task.resultIndex === undefined && task.details?.结果序号;
  if (!isOlder || !taskId) return task;
  const resultIndex = Number(number) - 1;
  // Other models had a task for each picture, and only the first record holds the id of its own.
  if (resultIndex > 0 && task.selectedClientModel !== 'image_nanoBanana2') {
    throw new UserRefusal('这条旧记录缺少原始任务号，请在账号历史的服务端记录中重新保存；不要重新生成。');
  }
  return { ...task, taskId, resultIndex };
}
