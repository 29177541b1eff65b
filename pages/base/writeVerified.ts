import { UserRefusal } from '../../contracts/errors/customerMessage';
import { writeIfRoom } from './writeIfRoom';

/**
 * Writes to page storage and reads it back. A request that may be charged must be stored first; otherwise this throws
 * the caller's message, and nothing may be sent.
 */
export function writeVerified(key: string, text: string, refusal: string): void {
  if (!writeIfRoom(key, text)) throw new UserRefusal(refusal, { reason: 'storage' });
}
