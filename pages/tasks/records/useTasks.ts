import { forgetListener, isNotifiedSoon, notifySoon } from '../../base/notifySoon';
import { surroundings } from '../../base/surroundings';
import { type ReadableStore, useSelector } from '../../base/useSelector';
import { type GenerationTask, isUnfinished } from './GenerationTask';
import { loadGenerationTasks, TASK_STORE_CHANGE_EVENT } from './generationTaskStore';

/** `storage` reports writes by another window. */
const EVENTS = [TASK_STORE_CHANGE_EVENT, 'storage'];

let snapshot: readonly GenerationTask[] = [];

/** Counts announcements: pose receipts and journals change without a write to the task list. */
let announced = 0;
let seen = 0;

const LARGE_BATCH = 20;

function isLargeBatchRunning(): boolean {
  let unfinished = 0;
  return loadGenerationTasks().some((task) => isUnfinished(task) && ++unfinished > LARGE_BATCH);
}

const taskStore: ReadableStore<readonly GenerationTask[]> = {
  getState() {
    const tasks = loadGenerationTasks();
    const isSame = tasks.length === snapshot.length && tasks.every((task, index) => task === snapshot[index]);
    if (!isSame || seen !== announced) snapshot = tasks;
    seen = announced;
    return snapshot;
  },
  subscribe(listener) {
    const { events } = surroundings;
    const notify = () => {
      announced += 1;
      if (isNotifiedSoon(listener)) return;
      if (isLargeBatchRunning()) notifySoon(listener);
      else listener();
    };
    for (const name of EVENTS) events.addEventListener(name, notify);
    return () => {
      forgetListener(listener);
      for (const name of EVENTS) events.removeEventListener(name, notify);
    };
  },
};

/**
 * `useSelector` over the account's tasks, last changed first. An unchanged task keeps its identity, so a `filter` or
 * `find` renders only when one of its own tasks changes.
 */
export const useTasks = <Selection>(
  select: (tasks: readonly GenerationTask[]) => Selection,
  isEqual?: (a: Selection, b: Selection) => boolean,
): Selection => useSelector(taskStore, select, isEqual);
