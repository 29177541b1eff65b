import { record } from '../../../contracts/values/records';
import type { GenerationTask } from './GenerationTask';
import { readStoredTask } from './readStoredTask';

interface Salvage {
  tasks: GenerationTask[];
  hasLosses: boolean;
}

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
function salvageArray(text: string): Salvage {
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

/** Recovers the records of a damaged `StoredList`, and names the text that could not be read. */
export function salvageTaskList({
  root,
  items,
}: {
  root: string;
  items: string[];
}): Salvage & { damaged: string } {
  const inArray = salvageArray(root);
  if (items.length === 0) return { ...inArray, damaged: root };
  const apart = items.map(parseTask);
  const broken = items.filter((_, index) => !apart[index]);
  const found = [...inArray.tasks, ...apart.filter((task) => task !== null)];
  // An interrupted write can leave two versions of a record; the later one comes first.
  const tasks = found.filter(({ id }, index) => found.findIndex((other) => other.id === id) === index);
  // The slots are found without their numbers, so an array of numbers that is cut short has lost nothing.
  const slotCount = /^\[[\d,]*\]?$/.test(root) ? root.split(',').length : Infinity;
  return {
    tasks,
    hasLosses: broken.length > 0 || slotCount > items.length,
    damaged: [root, ...broken].join('\n'),
  };
}
