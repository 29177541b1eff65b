import { recordsIn } from '../../../contracts/values/records';
import { StoredList } from '../../base/StoredList';
import { writeWithReserve } from '../../base/storageReserve';
import { pageWide, surroundings } from '../../base/surroundings';
import { withRoom, writeIfRoom } from '../../base/writeIfRoom';
import type { GenerationTask } from './GenerationTask';
import { markTasksLost } from './lostTasks';
import { readStoredTask } from './readStoredTask';
import { isAt } from './requestStage';
import { salvageTaskList } from './salvageTaskList';

/**
 * An account's records in page storage. Progress is stored and announced with a delay, so that polling a large batch
 * doesn't write and render for every reply. All readers share the records, so nobody changes one in place.
 */

interface KnownList {
  stored: StoredList;
  storedIds: ReadonlySet<string>;
  tasks: readonly GenerationTask[];
  /** Holds changes that are not stored yet. */
  isAhead?: boolean;
  isHeld?: boolean;
  isToldSoon?: boolean;
  isStoredSoon?: boolean;
}

const DAMAGED_TEXT_LIMIT = 100_000;
const TOLD_AFTER_MS = 1_000;
const STORED_AFTER_MS = 10_000;

const lists = pageWide(() => new Map<string, KnownList>());
const texts = new WeakMap<GenerationTask, string>();

const idsOf = (tasks: readonly GenerationTask[]) => new Set(tasks.map(({ id }) => id));

/** The record as it will be read after a restart. */
function asStored(task: GenerationTask): GenerationTask {
  if (texts.has(task)) return task;
  const text = JSON.stringify(task);
  const stored: GenerationTask = Object.freeze(JSON.parse(text));
  texts.set(stored, text);
  return stored;
}

/** Null when the list is damaged. */
function parsed(stored: StoredList): GenerationTask[] | null {
  try {
    const tasks = recordsIn(stored.read()).map(readStoredTask);
    return tasks.filter((task) => task !== null).map(asStored);
  } catch {
    return null;
  }
}

/** Replaces a damaged list by its complete records. The last damaged text stays beside it, for support. */
function repair(list: KnownList): void {
  const { key } = list.stored;
  const { tasks, hasLosses, damaged } = salvageTaskList(list.stored.remains());
  // First, since the writes below can make room, which reads all lists.
  list.tasks = tasks.map(asStored);
  if (hasLosses) markTasksLost(key);
  writeIfRoom(`${key}:damaged`, damaged.slice(0, DAMAGED_TEXT_LIMIT));
  write(list, list.tasks);
}

/** Rereads the list after a write by another window. */
function listAt(key: string): KnownList {
  const list = lists().get(key) ?? { stored: new StoredList(key), storedIds: new Set(), tasks: [] };
  lists().set(key, list);
  if (!list.stored.isStale) return list;
  const tasks = parsed(list.stored);
  Object.assign(list, { tasks, storedIds: idsOf(tasks ?? []), isAhead: false });
  if (!tasks) repair(list);
  return list;
}

function write(list: KnownList, tasks: readonly GenerationTask[]): boolean {
  const store = () => list.stored.write(tasks.map((task) => texts.get(task) ?? JSON.stringify(task)));
  // The reserve is for outcomes, not for the records of new requests.
  const isOutcome = (task: GenerationTask) =>
    list.storedIds.has(task.id) || task.taskId || isAt(task, 'failed', 'cancelled');
  if (!(tasks.every(isOutcome) ? writeWithReserve(store) : withRoom(store))) return false;
  Object.assign(list, { tasks, storedIds: idsOf(tasks), isAhead: false });
  return true;
}

export const readTaskList = (key: string): readonly GenerationTask[] => listAt(key).tasks;

export const isTaskListHeld = (key: string): boolean => Boolean(lists().get(key)?.isHeld);

/** False when storage refuses the list: then it stays as it was. */
export function storeTaskList(key: string, changed: readonly GenerationTask[]): boolean {
  const list = listAt(key);
  const tasks = changed.map(asStored);
  if (!list.isHeld) return write(list, tasks);
  Object.assign(list, { tasks, isAhead: true });
  return true;
}

/**
 * For changes that a restart may lose. Readers see the list at once and are notified within a second; it is
 * stored later, or with the next change that can't wait.
 */
export function storeTaskListSoon(
  key: string,
  changed: readonly GenerationTask[],
  tellReaders: () => void,
): void {
  const list = listAt(key);
  Object.assign(list, { tasks: changed.map(asStored), isAhead: true });
  if (!list.isToldSoon) {
    list.isToldSoon = true;
    surroundings.after(TOLD_AFTER_MS, () => {
      list.isToldSoon = false;
      tellReaders();
    });
  }
  if (!list.isStoredSoon) {
    list.isStoredSoon = true;
    surroundings.after(STORED_AFTER_MS, () => {
      list.isStoredSoon = false;
      const { isAhead, tasks } = listAt(key);
      if (isAhead) write(list, tasks);
    });
  }
}

/** Everything that is stored meanwhile stays in memory, and goes to `store` as one list at the end. */
export function holdTaskList<Result>(
  key: string,
  work: () => Result,
  store: (tasks: readonly GenerationTask[]) => boolean,
): Result {
  const list = listAt(key);
  list.isHeld = true;
  try {
    return work();
  } finally {
    list.isHeld = false;
    if (list.isAhead && !store(list.tasks)) list.stored = new StoredList(key);
  }
}
