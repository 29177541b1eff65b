import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { errorText } from '../../../contracts/errors/customerMessage';

/**
 * Checks the answer to a call that may already have cost something. An answer that fails is an error of
 * status 200: whoever guards the request then keeps it and asks again, instead of calling it failed.
 */
export function checkedReply<Result>(reply: unknown, check: () => Result): Result {
  try {
    return check();
  } catch (error) {
    throw error instanceof ApiRequestError ? error : new ApiRequestError(200, reply, errorText(error));
  }
}
