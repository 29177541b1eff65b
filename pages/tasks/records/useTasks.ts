import { pageWide, surroundings } from '../../base/surroundings';
import { type ReadableStore, useSelector } from '../../base/useSelector';
import { type GenerationTask, isUnfinished } from './GenerationTask';
import { loadGenerationTasks, TASK_STORE_CHANGE_EVENT } from './generationTaskStore';

/** `storage` reports writes by another window. */
const EVENTS = [TASK_STORE_CHANGE_EVENT, 'storage'];

let snapshot: readonly GenerationTask[] = [];

/** Counts announcements: pose receipts and journals change without a write to the task list. */
let announced = 0;
let seen = 0;

/** A large batch changes many times a second; its views then render on a timer, and all in the same pass. */
const LARGE_BATCH = 20;
const BATCH_RENDER_MS = 300;
const delayed = pageWide(() => new Set<() => void>());

const isLargeBatchRunning = (): boolean => loadGenerationTasks().filter(isUnfinished).length > LARGE_BATCH;

function notifyDelayed(): void {
  const listeners = [...delayed()];
  delayed().clear();
  for (const listener of listeners) listener();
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
      if (delayed().has(listener)) return;
      if (!isLargeBatchRunning()) return listener();
      if (delayed().size === 0) surroundings.after(BATCH_RENDER_MS, notifyDelayed);
      delayed().add(listener);
    };
    for (const name of EVENTS) events.addEventListener(name, notify);
    return () => {
      delayed().delete(listener);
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
