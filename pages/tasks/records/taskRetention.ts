import { pageWide, surroundings } from '../../base/surroundings';
import { type GenerationTask, isSplitSummary, isUnfinished, isUnsettled } from './GenerationTask';
import { isTaskClaimed } from './taskClaims';

export const RETENTION_MS = 48 * 60 * 60_000;
export const MAX_TASKS = 120;

/** Picks, from the list with the last changed record first, the records that must not be dropped. */
type Selector = (tasks: readonly GenerationTask[]) => Iterable<GenerationTask>;

const selectors = pageWide(() => new Set<Selector>());

/** Exempts the selected records from the limits of age and count, until the returned function is called. */
export function retainTasks(select: Selector): () => void {
  const registered = selectors().add(select);
  return () => void registered.delete(select);
}

/** A record without a readable date counts as new. */
export const isFresh = ({ createdAt, updatedAt }: GenerationTask, most = RETENTION_MS): boolean =>
  !(surroundings.now() - Date.parse(createdAt ?? updatedAt ?? '') > most);

/** The lines of one run of the batch page are named "<group>-0", "<group>-1" and so on. */
export const batchStorageGroupId = (lineId: string): string => lineId.replace(/-\d+$/, '');

/** The batch page shows each label's last changed group, also after a restart. A group expires as a whole. */
function newestBatchGroups(tasks: readonly GenerationTask[]): GenerationTask[] {
  const groups = new Map<string, GenerationTask[]>();
  for (const line of tasks.filter(({ page }) => page === 'batch')) {
    const label = `${line.businessMode}:${line.workspace}`;
    const group = groups.get(label) ?? [];
    groups.set(label, group);
    if (batchStorageGroupId((group[0] ?? line).id) === batchStorageGroupId(line.id)) group.push(line);
  }
  return [...groups.values()]
    .filter((lines) => lines.some((line) => isFresh(line) || isUnsettled(line)))
    .flat();
}

/** A summary is computed from all requests of its press, for as long as one of them can still change. */
function openSplitGroups(tasks: readonly GenerationTask[]): GenerationTask[] {
  const isRunning = (task: GenerationTask) => isSplitSummary(task) && isUnfinished(task);
  const open = new Set([
    ...tasks.filter(isRunning).map(({ id }) => id),
    ...tasks.filter(isUnsettled).map(({ details }) => details?.parentRequestId),
  ]);
  return tasks.filter(({ id, details }) => open.has(details?.parentRequestId ?? id));
}

/**
 * Applies the limits of age and count to a list with the last changed record first. They never drop a request that
 * may have been charged, one that is being worked on, or one that a batch needs.
 */
export function retainedTasks(tasks: readonly GenerationTask[], most = Infinity): GenerationTask[] {
  let needed: Set<GenerationTask> | undefined;
  const isNeeded = (task: GenerationTask) => {
    needed ??= new Set(
      [newestBatchGroups, openSplitGroups, ...selectors()].flatMap((select) => [...select(tasks)]),
    );
    return needed.has(task);
  };
  let place = 0;
  return tasks.filter(
    (task) =>
      (isFresh(task) && place++ < most) || isUnsettled(task) || isTaskClaimed(task.id) || isNeeded(task),
  );
}
