import { errorText, UserRefusal } from '../../contracts/errors/customerMessage';
import { safeUserMessage } from '../../contracts/errors/safeUserMessage';

/** The message for a failed library operation: the error's own text when it is meant for users. */
export const libraryFailureText = (error: unknown, otherwise: string): string =>
  error instanceof UserRefusal ? error.message : safeUserMessage(errorText(error), otherwise);
