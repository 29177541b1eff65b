import { UserRefusal } from '../../contracts/errors/customerMessage';
import { type PageStorage, surroundings } from './surroundings';

/**
 * Writes to page storage and reads it back. Whatever may be charged must be on record first: when it isn't,
 * this refuses with the caller's message, and nothing may be sent.
 */
export function writeVerified(
  key: string,
  text: string,
  refusal: string,
  storage: PageStorage = surroundings.storage,
): void {
  try {
    storage.setItem(key, text);
    if (storage.getItem(key) === text) return;
  } catch {
    // A full or closed storage refuses like one that lost the text.
  }
  throw new UserRefusal(refusal);
}
