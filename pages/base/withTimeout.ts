import { transportError } from '../../contracts/errors/transportError';
import { surroundings } from './surroundings';

/**
 * Gives a call up when its answer doesn't come: a connection can die without a word, and the form would wait for
 * ever. Whatever arrives later is dropped; the call itself may have done its work.
 */
export function withTimeout<Answer>(milliseconds: number, call: Promise<Answer>): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const callOff = surroundings.after(milliseconds, () => reject(transportError('request_timeout')));
    call.then(resolve, reject).finally(callOff);
  });
}
