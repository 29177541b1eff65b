import type { StoredEntry, StoredState } from '../calls/messages';

/** The line break precedes each line, so that a truncated line doesn't corrupt the next. */
export const entryLine = (entry: StoredEntry): string => `\n${JSON.stringify(entry)}`;

/** Follows the entries that it counts. */
export const counterLine = (writes: number): string => `\n${JSON.stringify({ writes })}`;

/** The counter as the browser keeps it; of a fixed length, so that it still fits when storage is full. */
export const browserCounter = (writes: number): string => String(writes).padStart(15, '0');

function parseLine(line: string): StoredEntry | number | null {
  try {
    const value = JSON.parse(line);
    if (Array.isArray(value)) return typeof value[0] === 'string' ? (value as StoredEntry) : null;
    return Number.isSafeInteger(value.writes) ? value.writes : null;
  } catch {
    return null;
  }
}

/**
 * The last value of each key in the order of the changes, and the last write counter (0 in journals from before there was one). An unreadable line
 * may have replaced any earlier value, so those are left out if the browser, at `browserWrites`, has come past it.
 */
export function readJournal(text: string, browserWrites = 0): StoredState & { isDamaged: boolean } {
  const last = new Map<string, string | null>();
  let writes = 0;
  let isDamaged = false;
  for (const line of text.split('\n').filter(Boolean).map(parseLine)) {
    if (typeof line === 'number') writes = line;
    else if (line) {
      // Moves the key to the end.
      last.delete(line[0]);
      last.set(...line);
    } else {
      isDamaged = true;
      if (browserWrites > writes) last.clear();
    }
  }
  return { entries: [...last], writes, isDamaged };
}
