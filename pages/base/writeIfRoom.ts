import { type PageStorage, surroundings } from './surroundings';

/** Writes once and reads it back. A full or unavailable storage fails like a read-back mismatch. */
export function isWritten(key: string, text: string, storage: PageStorage = surroundings.storage): boolean {
  try {
    storage.setItem(key, text);
    return storage.getItem(key) === text;
  } catch {
    return false;
  }
}

let forget = () => false;
let isForgetting = false;

/** `forgetSome` makes room in page storage; it returns false when there is nothing left to forget. */
export function forgetWhenFull(forgetSome: () => boolean): void {
  forget = forgetSome;
}

/**
 * Repeats a write that returns false until it fits, or nothing is left to forget. Pass the write of a whole list, not its
 * steps: what is forgotten may be in it.
 */
export function withRoom(write: () => boolean): boolean {
  while (!write()) {
    // Forgetting writes, too.
    if (isForgetting) return false;
    isForgetting = true;
    try {
      if (!forget()) return false;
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
