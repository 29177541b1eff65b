import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import {
  type AccountScope,
  bindIdToAccountScope,
  boundAccountScopeOfId,
  currentAccountScope,
  isCurrentAccountScope,
  scopedStorageKey,
  taskAccountScope,
} from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { storageKeys } from '../../base/storageKeys';
import { surroundings } from '../../base/surroundings';
import { type GenerationTask, isUnfinished, isUnsettled } from './GenerationTask';
import { isStoredImage } from './isStoredImageList';
import { areTasksLost, clearTasksLost } from './lostTasks';
import { keepMadePictures, madePictures } from './madePictures';
import { withChanges, withReason } from './recordMessage';
import { isAt, isSetSaveAt } from './requestStage';
import { cachedResultImagesForTask, MAX_RESULT_IMAGES } from './resultImageCache';
import {
  holdTaskList,
  isTaskListHeld,
  readTaskList,
  storeTaskList,
  storeTaskListSoon,
} from './storedTaskList';
import { runtimeLogsForStoredTask } from './storedTaskSteps';
import { isFresh, MAX_TASKS, RETENTION_MS, retainedTasks } from './taskRetention';
import { FIRST_DATE, timesOf } from './taskTimes';

// The requests of the signed-in account, newest first. A refused write changes nothing and throws nothing, so a step
// that depends on its record must read it back.

export const GENERATION_TASK_STORAGE_KEY = 'orvx.generation.tasks.v2';
/** Fired after every write. */
export const TASK_STORE_CHANGE_EVENT = 'orvx-task-store-change';

/** After the clock was set back, waits that count from `updatedAt` restart, and later changes still sort first. */
const notInFuture = (task: GenerationTask): GenerationTask =>
  timesOf(task).updated > surroundings.now() ? { ...task, updatedAt: isoNow() } : task;

/** Renews the date of a record that would expire, so that a task that ends late stays visible. */
function datedAnew(task: GenerationTask, most?: number): GenerationTask {
  if (isFresh(task, most)) return task;
  const details = { ...task.details, [FIRST_DATE]: task.details?.[FIRST_DATE] ?? task.createdAt ?? '' };
  return { ...task, createdAt: isoNow(), details };
}

function trimTaskResultImages(task: GenerationTask): GenerationTask {
  if (!task.resultImages) return task;
  const images = task.resultImages.filter(isStoredImage).slice(0, MAX_RESULT_IMAGES);
  if (images.length > 0 && images.length === task.resultImages.length) return task;
  return { ...task, resultImages: images.length > 0 ? images : undefined };
}

const withRuntimeLogs = (task: GenerationTask): GenerationTask => ({
  ...task,
  runtimeLogs: runtimeLogsForStoredTask(task),
});

/** Keeps the renewed `createdAt` if the caller passes the original. */
function withLaterDate(next: GenerationTask, { createdAt = '', details }: GenerationTask): GenerationTask {
  const firstDate = details?.[FIRST_DATE];
  if (!firstDate || createdAt <= (next.createdAt ?? '')) return next;
  return { ...next, createdAt, details: { ...next.details, [FIRST_DATE]: firstDate } };
}

/** The record with the changes applied. A field set to undefined is removed. */
function changed(task: GenerationTask, changes: Partial<GenerationTask>): GenerationTask {
  const next = withLaterDate({ ...withChanges(task, changes), updatedAt: isoNow() }, task);
  const hasEnded = isUnsettled(task) && !isUnsettled(next);
  // Its user has at least a day to see it.
  return withRuntimeLogs(hasEnded ? datedAnew(next, RETENTION_MS / 2) : next);
}

const bindTask = ({ id, taskId }: GenerationTask, accountScope: string): void => {
  bindIdToAccountScope(id, accountScope);
  if (taskId) bindIdToAccountScope(taskId, accountScope);
};

/** Every open page loads the list at each change, so a list with nothing to expire is checked once a millisecond. */
const lastChecks = new WeakMap<readonly GenerationTask[], { time: number; scope: AccountScope }>();

function wasJustChecked(stored: readonly GenerationTask[]): boolean {
  const last = lastChecks.get(stored);
  return last?.time === surroundings.now() && isCurrentAccountScope(last.scope);
}

export function loadGenerationTasks(): GenerationTask[] {
  const key = scopedStorageKey(GENERATION_TASK_STORAGE_KEY);
  const stored = readTaskList(key);
  if (isTaskListHeld(key) || wasJustChecked(stored)) return [...stored];
  const retained = retainedTasks(stored);
  const tasks = retained.map(notInFuture);
  for (const task of tasks) bindTask(task, task.storageAccountScope || currentAccountScope().accountScope);
  if (tasks.length === stored.length && tasks.every((task, index) => task === stored[index])) {
    lastChecks.set(stored, { time: surroundings.now(), scope: currentAccountScope() });
    return tasks;
  }
  keepMadePictures(stored, retained);
  if (!storeTaskList(key, tasks)) storeTaskListSoon(key, tasks, announceTaskChange);
  return [...readTaskList(key)];
}

/** Drops what `retainedTasks` would of another account's list. False when that is nothing. */
function trimTaskList(key: string, isOpen?: (task: GenerationTask) => boolean): boolean {
  const tasks = readTaskList(key);
  const kept = retainedTasks(tasks, Infinity, isOpen);
  const accountScope = key.slice(key.lastIndexOf(':') + 1);
  const keepPictures = () => keepMadePictures(tasks, kept, { accountScope });
  const areKept = keepPictures();
  // When nothing else fits, the records have to go first.
  return kept.length < tasks.length && storeTaskList(key, kept) && (areKept || keepPictures());
}

const listsOfOtherAccounts = (): string[] =>
  storageKeys(`${GENERATION_TASK_STORAGE_KEY}:`).filter(
    (key) => /actor-\d+$/.test(key) && key !== scopedStorageKey(GENERATION_TASK_STORAGE_KEY),
  );

/** A list expires when it is read, so those of accounts that no longer sign in here would fill storage for good. */
export function expireTasksOfOtherAccounts(): void {
  for (const key of listsOfOtherAccounts()) trimTaskList(key);
}

/** Makes room: drops the finished records of the account that was away longest. False when no other account has any. */
export function forgetFinishedTasks(): boolean {
  const isOpen = (task: GenerationTask) =>
    !isAt(task, 'saved', 'failed', 'cancelled') || isSetSaveAt(task, 'saving');
  const lastChange = (key: string) => readTaskList(key)[0]?.updatedAt ?? '';
  return listsOfOtherAccounts()
    .sort((a, b) => (lastChange(a) < lastChange(b) ? -1 : 1))
    .some((key) => trimTaskList(key, isOpen));
}

/** True from when the stored list was found damaged, with records missing, until the user has been told. */
export const hasLostTasks = (): boolean => areTasksLost(scopedStorageKey(GENERATION_TASK_STORAGE_KEY));

export const acknowledgeLostTasks = (): void => clearTasksLost(scopedStorageKey(GENERATION_TASK_STORAGE_KEY));

export const storedTask = (id: string): GenerationTask | undefined =>
  loadGenerationTasks().find((task) => task.id === id);

export const announceTaskChange = (): void =>
  void surroundings.events.dispatchEvent(new Event(TASK_STORE_CHANGE_EVENT));

/** Fields that the next poll restores, so their write can be delayed. */
const PROGRESS_FIELDS: readonly string[] = ['progress', 'message', 'reason', 'runtimeLogs', 'updatedAt'];

function isProgressOnly(before: GenerationTask, after: GenerationTask): boolean {
  const fields = Object.keys({ ...before, ...after }) as (keyof GenerationTask)[];
  return fields.every(
    (field) =>
      before[field] === after[field] ||
      PROGRESS_FIELDS.includes(field) ||
      JSON.stringify(before[field]) === JSON.stringify(after[field]),
  );
}

/** Replaces the whole list; one record of another account refuses it. False when nothing was written. */
export const writeGenerationTasks = (tasks: readonly GenerationTask[]): boolean => writeTasks(tasks);

function writeTasks(tasks: readonly GenerationTask[], canWait = false): boolean {
  const { accountScope } = currentAccountScope();
  if (tasks.some((task) => taskAccountScope(task) !== accountScope)) return false;
  const key = scopedStorageKey(GENERATION_TASK_STORAGE_KEY);
  if (isTaskListHeld(key)) return storeTaskList(key, tasks);
  const newestFirst = tasks
    .map(trimTaskResultImages)
    .map((task) =>
      task.storageAccountScope === accountScope ? task : { ...task, storageAccountScope: accountScope },
    )
    .sort((a, b) => timesOf(b).updated - timesOf(a).updated || 0);
  const kept = retainedTasks(newestFirst, MAX_TASKS);
  if (kept.length < newestFirst.length) keepMadePictures(newestFirst, kept);
  if (canWait) storeTaskListSoon(key, kept, announceTaskChange);
  else if (!storeTaskList(key, kept)) return false;
  for (const task of kept) bindTask(task, accountScope);
  if (!canWait) announceTaskChange();
  return true;
}

/**
 * Stores and announces many changes at once: each write sorts and checks the whole list. What they say must be read
 * back later, before anything paid relies on it.
 */
export const writeTogether = <Result>(write: () => Result): Result =>
  holdTaskList(scopedStorageKey(GENERATION_TASK_STORAGE_KEY), write, writeGenerationTasks);

const replaced = (tasks: readonly GenerationTask[], next: GenerationTask): GenerationTask[] =>
  tasks.map((task) => (task.id === next.id ? next : task));

function replaceTask(
  tasks: readonly GenerationTask[],
  stored: GenerationTask,
  changes: Partial<GenerationTask>,
): boolean {
  const next = changed(stored, changes);
  return writeTasks(replaced(tasks, next), isProgressOnly(stored, next));
}

/** Adds a record, or brings the stored one of the same id up to date. False when nothing was written. */
export function upsertGenerationTask(task: GenerationTask): boolean {
  const { accountScope } = currentAccountScope();
  if (taskAccountScope(task) !== accountScope) return false;
  bindIdToAccountScope(task.id, accountScope);
  const tasks = loadGenerationTasks();
  const stored = tasks.find(({ id }) => id === task.id);
  return stored
    ? replaceTask(tasks, stored, task)
    : writeTasks([withRuntimeLogs(withReason(task)), ...tasks]);
}

/** False when nothing was written. */
export function patchGenerationTask(id: string, changes: Partial<GenerationTask>): boolean {
  const owner = boundAccountScopeOfId(id);
  if (owner && owner !== currentAccountScope().accountScope) return false;
  const tasks = loadGenerationTasks();
  const stored = tasks.find((task) => task.id === id);
  return stored !== undefined && replaceTask(tasks, stored, changes);
}

/**
 * The one way from a journal into this list. A request can stay open for days; its copy is dated anew, or it would
 * fall out here while the journal waits to find its result in it. False when nothing was written.
 */
export const mirrorPendingRecord = (entry: GenerationTask): boolean =>
  upsertGenerationTask(datedAnew({ ...entry, updatedAt: isoNow() }));

/**
 * Notes the end of a save, also when another account has signed in meanwhile: the files are there. True when the
 * record was still being saved.
 */
export function patchGenerationTaskAfterSave(
  id: string,
  ownerKey: string | number,
  scope: AccountScope,
  changes: Partial<GenerationTask>,
): boolean {
  if (scope.accountScope !== `actor-${ownerKey}`) return false;
  const key = scopedStorageKey(GENERATION_TASK_STORAGE_KEY, scope);
  const tasks = readTaskList(key);
  const stored = tasks.find(
    (task) =>
      task.id === id &&
      task.ownerKey === ownerKey &&
      task.storageAccountScope === scope.accountScope &&
      isSetSaveAt(task, 'saving'),
  );
  if (!stored) return false;
  if (!isCurrentAccountScope(scope)) {
    return storeTaskList(key, replaced(tasks, trimTaskResultImages(changed(stored, changes))));
  }
  patchGenerationTask(id, changes);
  return true;
}

/** Notes that the service has refused a request, for the account that sent it and has signed out since. */
export function patchRefusedTask(id: string, scope: AccountScope, changes: Partial<GenerationTask>): void {
  const key = scopedStorageKey(GENERATION_TASK_STORAGE_KEY, scope);
  const tasks = readTaskList(key);
  const stored = tasks.find((task) => task.id === id && isAt(task, 'unanswered'));
  if (!stored) return;
  // It may have signed in again.
  if (scope.accountScope === currentAccountScope().accountScope) patchGenerationTask(id, changes);
  else storeTaskList(key, replaced(tasks, changed(stored, changes)));
}

export const isOfPage = (page: PageKey, businessMode: BusinessMode) => (task: GenerationTask) =>
  task.page === page && task.businessMode === businessMode;

export const pageTasks = (page: PageKey, businessMode: BusinessMode): GenerationTask[] =>
  loadGenerationTasks().filter(isOfPage(page, businessMode));

/** The page's records, and the pictures that it made before the list had to drop theirs. */
export const pageHistory = (
  page: PageKey,
  businessMode: BusinessMode,
  tasks: readonly GenerationTask[] = pageTasks(page, businessMode),
): GenerationTask[] => [...tasks, ...madePictures(page, businessMode)];

export const findActiveTask = (page: PageKey, businessMode: BusinessMode): GenerationTask | undefined =>
  pageTasks(page, businessMode).find(isUnfinished);

/** What a page shows again when it is opened. */
export const findAutoRestorableTask = (
  page: PageKey,
  businessMode: BusinessMode,
): GenerationTask | undefined =>
  pageTasks(page, businessMode).find(
    (task) => isUnfinished(task) || cachedResultImagesForTask(task).length > 0,
  );
