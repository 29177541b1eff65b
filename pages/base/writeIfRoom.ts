import { type PageStorage, surroundings } from './surroundings';

/**
 * Writes to page storage what can be done without: while it is full, nothing fails but this. False then. For what must
 * be on record there is `writeVerified`.
 */
export function writeIfRoom(key: string, text: string, storage: PageStorage = surroundings.storage): boolean {
  try {
    storage.setItem(key, text);
    return true;
  } catch {
    return false;
  }
}
