import { transportError } from '../../contracts/errors/transportError';
import { surroundings } from './surroundings';

/**
 * Rejects when a call takes too long, since a connection can stall silently. A later result is dropped; the call may
 * still have taken effect.
 */
export function withTimeout<Answer>(milliseconds: number, call: Promise<Answer>): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const callOff = surroundings.after(milliseconds, () => reject(transportError('request_timeout')));
    call.then(resolve, reject).finally(callOff);
  });
}
