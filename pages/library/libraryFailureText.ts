import { errorText, UserRefusal } from '../../contracts/errors/customerMessage';
import { safeUserMessage } from '../../contracts/errors/safeUserMessage';

/** What a failed step of the library says: the failure's own words when they are meant for users. */
export const libraryFailureText = (error: unknown, otherwise: string): string =>
  error instanceof UserRefusal ? error.message : safeUserMessage(errorText(error), otherwise);
