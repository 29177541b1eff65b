import { UserRefusal } from '../../contracts/errors/customerMessage';
import { type PageStorage, surroundings } from './surroundings';

/** Writes to page storage and reads it back. A full or unavailable storage fails like a read-back mismatch. */
export function isWritten(key: string, text: string, storage: PageStorage = surroundings.storage): boolean {
  try {
    storage.setItem(key, text);
    return storage.getItem(key) === text;
  } catch {
    return false;
  }
}

/**
 * Writes to page storage and reads it back. A request that may be charged must be stored first; otherwise this throws
 * the caller's message, and nothing may be sent.
 */
export function writeVerified(
  key: string,
  text: string,
  refusal: string,
  storage: PageStorage = surroundings.storage,
): void {
  if (!isWritten(key, text, storage)) throw new UserRefusal(refusal, { reason: 'storage' });
}
