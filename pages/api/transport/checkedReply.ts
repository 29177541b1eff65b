import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { failureMessage } from '../../../contracts/errors/failureMessage';

/**
 * Checks the reply to a call that may have been charged. A failed check throws with status 200, so that the request is
 * kept and queried again instead of being marked failed.
 */
export function checkedReply<Result>(reply: unknown, check: () => Result): Result {
  try {
    return check();
  } catch (error) {
    throw error instanceof ApiRequestError
      ? error
      : new ApiRequestError(200, reply, { text: failureMessage(error).text, reason: 'unconfirmed' });
  }
}
