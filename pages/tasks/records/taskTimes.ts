import { parseServerTime } from '../../../contracts/values/stamps';
import type { GenerationTask } from './GenerationTask';

/** Holds the original date of a renewed record; named after the first page that needed it. */
export const FIRST_DATE = 'outfitOriginalCreatedAt';

/** In milliseconds; not a number without a readable date. */
interface TaskTimes {
  created: number;
  updated: number;
  /** Also of a record that was dated anew, so that it stays in the list. */
  ordered: number;
}

function readTimes({ createdAt, updatedAt = '', details }: GenerationTask): TaskTimes {
  const created = Date.parse(createdAt ?? updatedAt);
  return {
    created,
    updated: Date.parse(updatedAt),
    ordered: parseServerTime(details?.[FIRST_DATE] ?? '') || created,
  };
}

const known = new WeakMap<GenerationTask, TaskTimes>();

/** Each write sorts and checks the whole list, so the dates of a record are read once. */
export function timesOf(task: GenerationTask): TaskTimes {
  const times = known.get(task) ?? readTimes(task);
  known.set(task, times);
  return times;
}
