import { type PageStorage, surroundings } from './surroundings';

/** The parsed value of a key; undefined when the key is missing or unreadable. */
export function readStoredJson(key: string, storage: PageStorage = surroundings.storage): unknown {
  try {
    return JSON.parse(storage.getItem(key) ?? '');
  } catch {
    return undefined;
  }
}
