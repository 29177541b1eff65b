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
type Selector = (tasks: readonly GenerationTask[], isCurrent: Test) => Iterable<GenerationTask>;
type Test = (task: GenerationTask) => boolean;

const selectors = pageWide(() => new Set<Selector>());

/** Exempts records of the signed-in account from the limits of age and count, until the returned function is called. */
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
function newestBatchGroups(tasks: readonly GenerationTask[], isCurrent: Test): GenerationTask[] {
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
    .filter((lines) => lines.some((line) => isCurrent(line) || isUnsettled(line)))
    .flat();
}

/**
 * The package page shows the products of the run that was started last, also after a restart. Where it went on in the
 * folder of an earlier run, both are one.
 */
function newestPackages(tasks: readonly GenerationTask[], isCurrent: Test): GenerationTask[] {
  const startOf = ({ details }: GenerationTask) => Date.parse(details?.packageCreatedAt ?? '') || 0;
  const folderOf = ({ details }: GenerationTask) => details?.packageRootDir;
  const all = tasks.filter((task) => folderOf(task) && isCurrent(task));
  return [...new Set(all.map(({ businessMode }) => businessMode))].flatMap((mode) => {
    const own = all.filter(({ businessMode }) => businessMode === mode);
    const last = Math.max(...own.map(startOf));
    const folders = new Set(own.filter((task) => startOf(task) === last).map(folderOf));
    const runs = new Set(own.filter((task) => folders.has(folderOf(task))).map(startOf));
    return own.filter((task) => startOf(task) === last || (runs.has(startOf(task)) && !isRefused(task)));
  });
}

/**
 * A summary is computed from all requests of its press, and a report from all of its package, for as long as one of them
 * can still change.
 */
function openGroups(tasks: readonly GenerationTask[]): GenerationTask[] {
  const groupOf = ({ id, details }: GenerationTask) =>
    details?.parentRequestId ?? details?.packageRootDir ?? id;
  const isRunning = (task: GenerationTask) => isSplitSummary(task) && isUnfinished(task);
  const open = new Set(tasks.filter((task) => isRunning(task) || isUnsettled(task)).map(groupOf));
  return tasks.filter((task) => open.has(groupOf(task)));
}

/** Nothing was made or charged, and the form still holds what was asked. */
const isRefused = (task: GenerationTask): boolean =>
  !task.taskId && ['failed', 'cancelled'].includes(stageOf(task));

const pageOf = ({ businessMode, page }: GenerationTask): string => `${businessMode} ${page}`;

/** By id, the batch or image set of each record. What was made again belongs to that of its source. */
function familiesOf(tasks: readonly GenerationTask[]): ReadonlyMap<string, string> {
  const families = new Map<string, string>();
  // Oldest first, since what was made again can be made again.
  for (const task of tasks.toReversed())
    families.set(task.id, families.get(task.details?.replaySourceTaskId ?? '') ?? batchIdOf(task));
  return families;
}

type Group = [GenerationTask, ...GenerationTask[]];

/**
 * What leaves the list together: an image set, since its refused requests tell which images are missing, or a single
 * record. A refusal is alone once its image was ordered again.
 */
function groupsOf(tasks: readonly GenerationTask[]): Group[] {
  const families = familiesOf(tasks);
  // The record of a set names itself, and sends nothing.
  const isSet = ({ id, generationBatchId, regenerateRequest }: GenerationTask) =>
    generationBatchId === id && !regenerateRequest;
  const sets = new Set(tasks.filter(isSet).map(({ id }) => id));
  const ordered = new Set<string>();
  const groups = new Map<string, Group>();
  for (const task of tasks) {
    const { id, details } = task;
    const family = families.get(id) ?? id;
    const image = `${family} ${details?.结果序号}`;
    const isRedo = Boolean(details?.replaySourceTaskId);
    const isAlone = !sets.has(family) || (isRefused(task) && (isRedo || ordered.has(image)));
    if (!isRedo) ordered.add(image);
    const name = isAlone ? id : family;
    const group = groups.get(name);
    if (group) group.push(task);
    else groups.set(name, [task]);
  }
  return [...groups.values()];
}

/**
 * Picks at least `count` records, if that many can go, from a list with the last changed first: refused ones, then the
 * oldest of the page that has most.
 */
function surplusOf(
  tasks: readonly GenerationTask[],
  count: number,
  isNeeded: (task: GenerationTask) => boolean,
): ReadonlySet<GenerationTask> {
  const sizes = new Map<string, number>();
  const resize = (task: GenerationTask, by: number) =>
    sizes.set(pageOf(task), (sizes.get(pageOf(task)) ?? 0) + by);
  for (const task of tasks) resize(task, 1);
  const surplus = new Set<GenerationTask>();
  const drop = (group: Group) => {
    for (const task of group) {
      surplus.add(task);
      resize(task, -1);
    }
  };
  const oldestFirst = groupsOf(tasks)
    .filter((group) => !group.some(isNeeded))
    .reverse();
  for (const group of oldestFirst) if (surplus.size < count && group.every(isRefused)) drop(group);
  while (surplus.size < count) {
    let next: Group | undefined;
    for (const [page, size] of [...sizes].sort(([, a], [, b]) => b - a))
      next ??= oldestFirst.find(
        (group) =>
          !surplus.has(group[0]) && pageOf(group[0]) === page && size - group.length >= LEAST_PER_PAGE,
      );
    if (!next) break;
    drop(next);
  }
  return surplus;
}

/**
 * Applies the limits of age and count to a list with the last changed record first. They never drop a request that
 * may have been charged, one that is being worked on, or one that a batch needs. `isOpen` replaces the limit of age
 * for the list of another account, whose pages are closed.
 */
export function retainedTasks(
  tasks: readonly GenerationTask[],
  most = Infinity,
  isOpen?: Test,
): GenerationTask[] {
  const isCurrent = isOpen ?? ((task) => isFresh(task));
  let needed: Set<GenerationTask> | undefined;
  const isNeeded = (task: GenerationTask) => {
    if (isUnsettled(task) || isTaskClaimed(task.id)) return true;
    needed ??= new Set(
      [newestBatchGroups, newestPackages, openGroups, ...(isOpen ? [] : selectors())].flatMap((select) => [
        ...select(tasks, isCurrent),
      ]),
    );
    return needed.has(task);
  };
  // An image set can be continued a day later, and expires as a whole, with the images that were made again.
  const fresh = new Set(tasks.filter(isCurrent).map(batchIdOf));
  const families = familiesOf(tasks);
  const kept = tasks.filter(
    (task) => isCurrent(task) || fresh.has(families.get(task.id) ?? '') || isNeeded(task),
  );
  if (kept.length <= most) return kept;
  let place = 0;
  const tooMany = kept.filter((task) => isFresh(task) && place++ >= most && !isNeeded(task)).length;
  if (tooMany === 0) return kept;
  const surplus = surplusOf(kept, tooMany, isNeeded);
  return kept.filter((task) => !surplus.has(task));
}
