import { surroundings } from './surroundings';

/** The keys in page storage that start with the prefix. */
export function storageKeys(prefix: string): string[] {
  const keys: string[] = [];
  for (let index = 0; ; index += 1) {
    const key = surroundings.storage.key(index);
    if (key === null) return keys;
    if (key.startsWith(prefix)) keys.push(key);
  }
}
