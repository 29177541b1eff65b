import { pageWide, surroundings } from '../../base/surroundings';
import { batchIdOf, type GenerationTask, isSplitSummary, isUnfinished, isUnsettled } from './GenerationTask';
import { stageOf } from './requestStage';
import { isTaskClaimed } from './taskClaims';
import { timesOf } from './taskTimes';

export const RETENTION_MS = 48 * 60 * 60_000;
export const MAX_TASKS = 120;
/** The newest results of a page, which stay however much the other pages make. */
const LEAST_PER_PAGE = 20;

/** Picks, from the list with the last changed record first, the records that must not be dropped. */
type Selector = (tasks: readonly GenerationTask[]) => Iterable<GenerationTask>;

const selectors = pageWide(() => new Set<Selector>());

/** Exempts the selected records from the limits of age and count, until the returned function is called. */
export function retainTasks(select: Selector): () => void {
  const registered = selectors().add(select);
  return () => void registered.delete(select);
}

/** A record without a readable date counts as new. */
export const isFresh = (task: GenerationTask, most = RETENTION_MS): boolean =>
  !(surroundings.now() - timesOf(task).created > most);

/** The lines of one run of the batch page are named "<group>-0", "<group>-1" and so on. */
export const batchStorageGroupId = (lineId: string): string => lineId.replace(/-\d+$/, '');

/** The batch page shows the group of each label that was started last, also after a restart. A group expires as a whole. */
function newestBatchGroups(tasks: readonly GenerationTask[]): GenerationTask[] {
  const groups = new Map<string, GenerationTask[]>();
  const startOf = ({ createdAt = '' }: GenerationTask) => Date.parse(createdAt) || 0;
  const lines = tasks.filter(({ page }) => page === 'batch').sort((a, b) => startOf(b) - startOf(a));
  for (const line of lines) {
    const label = `${line.businessMode}:${line.workspace}`;
    const group = groups.get(label) ?? [];
    groups.set(label, group);
    if (batchStorageGroupId((group[0] ?? line).id) === batchStorageGroupId(line.id)) group.push(line);
  }
  return [...groups.values()]
    .filter((lines) => lines.some((line) => isFresh(line) || isUnsettled(line)))
    .flat();
}

/**
 * The package page shows the products of the run that was started last, also after a restart. Where it went on in the
 * folder of an earlier run, both are one.
 */
function newestPackages(tasks: readonly GenerationTask[]): GenerationTask[] {
  const startOf = ({ details }: GenerationTask) => Date.parse(details?.packageCreatedAt ?? '') || 0;
  const folderOf = ({ details }: GenerationTask) => details?.packageRootDir;
  const all = tasks.filter((task) => folderOf(task) && isFresh(task));
  return [...new Set(all.map(({ businessMode }) => businessMode))].flatMap((mode) => {
    const own = all.filter(({ businessMode }) => businessMode === mode);
    const last = Math.max(...own.map(startOf));
    const folders = new Set(own.filter((task) => startOf(task) === last).map(folderOf));
    const runs = new Set(own.filter((task) => folders.has(folderOf(task))).map(startOf));
    return own.filter((task) => startOf(task) === last || (runs.has(startOf(task)) && !isRefused(task)));
  });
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

/** Nothing was made or charged, and the form still holds what was asked. */
const isRefused = (task: GenerationTask): boolean =>
  !task.taskId && ['failed', 'cancelled'].includes(stageOf(task));

const pageOf = ({ businessMode, page }: GenerationTask): string => `${businessMode} ${page}`;

/**
 * Picks up to `count` records that leave a list with the last changed first: refused ones, then the oldest of the page
 * that has most.
 */
function surplusOf(
  tasks: readonly GenerationTask[],
  count: number,
  isNeeded: (task: GenerationTask) => boolean,
): ReadonlySet<GenerationTask> {
  const sizes = new Map<string, number>();
  const sizeOf = (task: GenerationTask) => sizes.get(pageOf(task)) ?? 0;
  for (const task of tasks) sizes.set(pageOf(task), sizeOf(task) + 1);
  const ids = new Set(tasks.map(({ id }) => id));
  /** Another record is read together with it: that of its image set, or of the picture that it makes again. */
  const isHeld = (task: GenerationTask) =>
    [batchIdOf(task), task.details?.replaySourceTaskId ?? ''].some((id) => id !== task.id && ids.has(id));
  const surplus = new Set<GenerationTask>();
  const oldestFirst = tasks.filter((task) => !isNeeded(task)).reverse();
  while (surplus.size < count) {
    const left = oldestFirst.filter((task) => !surplus.has(task) && !isHeld(task));
    const ofLargest = () => {
      const most = Math.max(LEAST_PER_PAGE + 1, ...left.map(sizeOf));
      return left.find((task) => sizeOf(task) === most);
    };
    const next = left.find(isRefused) ?? ofLargest();
    if (!next) break;
    surplus.add(next);
    ids.delete(next.id);
    sizes.set(pageOf(next), sizeOf(next) - 1);
  }
  return surplus;
}

/**
 * Applies the limits of age and count to a list with the last changed record first. They never drop a request that
 * may have been charged, one that is being worked on, or one that a batch needs.
 */
export function retainedTasks(tasks: readonly GenerationTask[], most = Infinity): GenerationTask[] {
  let needed: Set<GenerationTask> | undefined;
  const isNeeded = (task: GenerationTask) => {
    if (isUnsettled(task) || isTaskClaimed(task.id)) return true;
    needed ??= new Set(
      [newestBatchGroups, newestPackages, openSplitGroups, ...selectors()].flatMap((select) => [
        ...select(tasks),
      ]),
    );
    return needed.has(task);
  };
  // An image set can be continued a day later, and expires as a whole, with the images that were made again.
  const fresh = new Set(tasks.filter((task) => isFresh(task)).map(batchIdOf));
  const isOfFresh = (task: GenerationTask): boolean => {
    if (fresh.has(batchIdOf(task))) return true;
    const source = tasks.find(({ id }) => id === task.details?.replaySourceTaskId);
    return source !== undefined && isOfFresh(source);
  };
  const kept = tasks.filter((task) => isOfFresh(task) || isNeeded(task));
  if (kept.length <= most) return kept;
  let place = 0;
  const tooMany = kept.filter((task) => isFresh(task) && place++ >= most && !isNeeded(task)).length;
  if (tooMany === 0) return kept;
  const surplus = surplusOf(kept, tooMany, isNeeded);
  return kept.filter((task) => !surplus.has(task));
}
