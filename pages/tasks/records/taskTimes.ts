import type { GenerationTask } from './GenerationTask';

interface TaskTimes {
  /** In milliseconds; not a number without a readable date. */
  created: number;
  updated: number;
}

const known = new WeakMap<GenerationTask, TaskTimes>();

/** Each write sorts and checks the whole list, so the dates of a record are read once. */
export function timesOf(task: GenerationTask): TaskTimes {
  const times = known.get(task) ?? {
    created: Date.parse(task.createdAt ?? task.updatedAt ?? ''),
    updated: Date.parse(task.updatedAt ?? ''),
  };
  known.set(task, times);
  return times;
}
