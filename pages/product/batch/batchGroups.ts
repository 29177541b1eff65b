import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage } from '../../tasks/records/generationTaskStore';
import { batchStorageGroupId } from '../../tasks/records/taskRetention';

export const batchStorageIndex = (lineId: string): number => Number(/-(\d+)$/.exec(lineId)?.[1] ?? 0);

/** The records of one run, in line order. */
export const batchGroupTasks = (tasks: readonly GenerationTask[], groupId: string): GenerationTask[] =>
  tasks
    .filter(({ page, id }) => page === 'batch' && batchStorageGroupId(id) === groupId)
    .sort((a, b) => batchStorageIndex(a.id) - batchStorageIndex(b.id));

/** The group that changed last. `tasks` is the stored list, which has the last changed record first. */
export function storedBatchTasksFromLatestGroup(
  tasks: readonly GenerationTask[],
  businessMode: BusinessMode,
  label: string,
): GenerationTask[] {
  const latest = tasks.filter(isOfPage('batch', businessMode)).find(({ workspace }) => workspace === label);
  return latest ? batchGroupTasks(tasks, batchStorageGroupId(latest.id)) : [];
}

/** Vessa 3.5 lines are resumed by their runner. */
export const isLegacyBatchLine = (task: GenerationTask): boolean =>
  task.page === 'batch' &&
  !task.generationRoute &&
  !task.generationQueryPath &&
  task.regenerateRequest?.submitMethod !== 'generation-v2' &&
  !task.details?.replaySourceTaskId;
