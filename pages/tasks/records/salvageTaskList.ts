import { record } from '../../../contracts/values/records';
import type { GenerationTask } from './GenerationTask';
import { readStoredTask } from './readStoredTask';

/** Far more than any record; bounds the search for the end of a broken one. */
const LONGEST_RECORD = 200_000;

/** The index after the brace that closes the object at `start`, or -1. */
function endOfObject(text: string, start: number): number {
  const limit = Math.min(text.length, start + LONGEST_RECORD);
  let depth = 0;
  let isInString = false;
  for (let index = start; index < limit; index++) {
    const character = text[index];
    if (character === '"') isInString = !isInString;
    else if (isInString) index += character === '\\' ? 1 : 0;
    else if (character === '{') depth += 1;
    else if (character === '}' && --depth === 0) return index + 1;
  }
  return -1;
}

function parseTask(text: string): GenerationTask | null {
  try {
    const fields = record(JSON.parse(text));
    return fields && readStoredTask(fields);
  } catch {
    return null;
  }
}

/** Recovers every complete record from a list that isn't valid JSON, before and after the damage. */
export function salvageTaskList(text: string): { tasks: GenerationTask[]; hasLosses: boolean } {
  const tasks: GenerationTask[] = [];
  let hasLosses = false;
  let done = 0;
  for (let start = text.indexOf('{"'); start >= 0; start = text.indexOf('{"', Math.max(done, start + 1))) {
    const end = endOfObject(text, start);
    const task = end < 0 ? null : parseTask(text.slice(start, end));
    if (!task) continue;
    // One character, the bracket or the comma, separates records.
    hasLosses ||= start - done > 1;
    tasks.push(task);
    done = end;
  }
  const isEndIntact = tasks.length > 0 ? ['', ']'].includes(text.slice(done)) : text === '[';
  return { tasks, hasLosses: hasLosses || !isEndIntact };
}
