import { type PageStorage, surroundings } from './surroundings';

/**
 * Writes optional data to page storage; returns false when storage is full. Use `writeVerified` for data that must be
 * stored.
 */
export function writeIfRoom(key: string, text: string, storage: PageStorage = surroundings.storage): boolean {
  try {
    storage.setItem(key, text);
    return true;
  } catch {
    return false;
  }
}
