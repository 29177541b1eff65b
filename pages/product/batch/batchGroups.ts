import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { batchStorageGroupId } from '../../tasks/records/taskRetention';

const placeOf = ({ id }: GenerationTask): number => Number(/-(\d+)$/.exec(id)?.[1] ?? 0);

const startOf = (group: readonly GenerationTask[]): number =>
  Math.min(...group.map(({ createdAt = '' }) => Date.parse(createdAt) || 0));

/** The records of each run with this label, in line order. The run that was started last comes first. */
export function batchGroups(tasks: readonly GenerationTask[], label: string): GenerationTask[][] {
  const groups = new Map<string, GenerationTask[]>();
  for (const task of tasks) {
    if (task.workspace !== label || task.details?.replaySourceTaskId) continue;
    const id = batchStorageGroupId(task.id);
    const group = groups.get(id) ?? [];
    group.push(task);
    groups.set(id, group);
  }
  return [...groups.values()]
    .map((group) => group.sort((a, b) => placeOf(a) - placeOf(b)))
    .sort((a, b) => startOf(b) - startOf(a));
}

/** Vessa 3.5 lines are resumed by their runner. */
export const isLegacyBatchLine = (task: GenerationTask): boolean =>
  task.page === 'batch' &&
  !task.generationRoute &&
  !task.generationQueryPath &&
  task.regenerateRequest?.submitMethod !== 'generation-v2' &&
  !task.details?.replaySourceTaskId;
