import { type PageStorage, surroundings } from './surroundings';

let forget: (lacking: number) => boolean = () => false;
let isForgetting = false;
/** How many characters the last refused write would still add. */
let lacking = 0;

/**
 * `forgetSome` makes room in page storage; it returns false when there is nothing left to forget, or when `lacking`
 * characters are more than all of it: then nothing is forgotten in vain.
 */
export function forgetWhenFull(forgetSome: typeof forget): void {
  forget = forgetSome;
}

/**
 * Writes one text after another, and reads each back; stops at the first that is refused. A full or unavailable storage
 * fails like a read-back mismatch.
 */
export function areWritten(
  entries: readonly (readonly [key: string, text: string])[],
  storage: PageStorage = surroundings.storage,
): boolean {
  const isStored = ([key, text]: readonly [string, string]) => {
    storage.setItem(key, text);
    return storage.getItem(key) === text;
  };
  try {
    if (entries.every(isStored)) return true;
  } catch {
    // Refused.
  }
  const lengthOf = (key: string) => storage.getItem(key)?.length ?? 0;
  lacking = entries.reduce((sum, [key, text]) => sum + text.length - lengthOf(key), 0);
  return false;
}

export const isWritten = (key: string, text: string, storage?: PageStorage): boolean =>
  areWritten([[key, text]], storage);

/**
 * Repeats a write that returns false until it fits, or nothing is left to forget. Pass the write of a whole list, not its
 * steps: what is forgotten may be in it.
 */
export function withRoom(write: () => boolean): boolean {
  // Forgetting writes, too.
  if (isForgetting) return write();
  for (let isFirst = true; !write(); isFirst = false) {
    isForgetting = true;
    try {
      if (!forget(isFirst ? lacking : 0)) return false;
    } finally {
      isForgetting = false;
    }
  }
  return true;
}

/**
 * Writes optional data to page storage; returns false when it doesn't fit. Use `writeVerified` for data that must be
 * stored.
 */
export const writeIfRoom = (key: string, text: string): boolean => withRoom(() => isWritten(key, text));
