import type { PageSetup, StoredEntry, StoredState } from '../calls/messages';
import { browserCounter } from '../storage/readJournal';
import type { Line } from './openHostChannel';

/** Counts the copied writes. The journal has the same count, so a start can tell which copy is newer. */
const COUNTER = 'shell.writes';

const { getItem, setItem, removeItem, clear } = Storage.prototype;

const readCounter = (): number => Number(getItem.call(localStorage, COUNTER)) || 0;

function writeCounter(writes: number): number {
  try {
    setItem.call(localStorage, COUNTER, browserCounter(writes));
  } catch {
    // Without a counter the journal wins.
  }
  return writes;
}

/**
 * Copies the page's own storage writes to the shell, in their order, because the browser keeps them in memory
 * for seconds. Only the methods are seen: what must survive is written with `setItem`, not as a property.
 */
export function copyStorage(setup: PageSetup, line: Line): void {
  const prototype = Storage.prototype;
  const own = localStorage;
  const isKept = (key: string) => setup.storedKeys.some((beginning) => key.startsWith(beginning));
  const copy = (key: string, value: string | null) => {
    if (isKept(key)) line.tell({ kind: 'stored', key, value, writes: writeCounter(readCounter() + 1) });
  };
  if (window === top && readCounter() !== setup.storedWrites) reconcile(setup.restorePath, isKept, line);
  /** Storage can be emptied while the page runs. The page must not write new lists in place of those it had. */
  const restoreEmptied = (storage: Storage) => {
    if (storage !== own || getItem.call(own, COUNTER) !== null) return;
    try {
      reconcile(setup.restorePath, isKept, line);
    } catch {
      // The journal keeps the values, and the next start puts them back.
    }
  };

  prototype.getItem = function (this: Storage, key) {
    restoreEmptied(this);
    return getItem.call(this, key);
  };
  prototype.setItem = function (this: Storage, key, value) {
    restoreEmptied(this);
    setItem.call(this, key, value);
    if (this === own) copy(String(key), String(value));
  };
  prototype.removeItem = function (this: Storage, key) {
    restoreEmptied(this);
    removeItem.call(this, key);
    if (this === own) copy(String(key), null);
  };
  prototype.clear = function (this: Storage) {
    const keys = Object.keys(this);
    const writes = readCounter();
    clear.call(this);
    if (this !== own) return;
    writeCounter(writes);
    for (const key of keys) copy(key, null);
  };
}

/** Makes both copies equal. Synchronous, so that the page's first script finds everything as it was. */
function reconcile(restorePath: string, isKept: (key: string) => boolean, line: Line): void {
  // Takes the counter's room before the values do, and marks the comparison as begun.
  writeCounter(readCounter());
  const request = new XMLHttpRequest();
  request.open('GET', restorePath + readCounter(), false);
  request.send();
  const restore: StoredState | null = JSON.parse(request.responseText);
  if (!restore) return;
  const isComplete = putBack(restore.entries);
  const writes = writeCounter(Math.max(readCounter(), restore.writes) + 1);
  // Otherwise the journal keeps the values that didn't fit.
  if (!isComplete) return;
  const entries = Object.entries<string>(localStorage).filter(([key]) => isKept(key));
  line.tell({ kind: 'storedAll', entries, writes });
}

function putBack(entries: StoredEntry[]): boolean {
  // Remove all old values first, so that the new ones fit the quota.
  for (const [key] of entries) removeItem.call(localStorage, key);
  let isComplete = true;
  for (const [key, value] of entries) {
    try {
      if (value !== null) setItem.call(localStorage, key, value);
    } catch {
      isComplete = false;
    }
  }
  return isComplete;
}
