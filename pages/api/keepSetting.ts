import { surroundings } from './surroundings';

/** Remembers something for the user's convenience. While storage is full it is forgotten, and nothing else fails. */
export function keepSetting(key: string, value: string): void {
  try {
    surroundings.storage.setItem(key, value);
  } catch {
    // He chooses or types it again.
  }
}
