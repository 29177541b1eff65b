import { withFileFailure } from '../../contracts/errors/safeUserMessage';
import { maskText } from './maskText';

/** An error's message for users: file errors in their words, and no tokens or addresses. */
export const maskedMessage = (error: unknown, otherwise: string): string =>
  (error instanceof Error && maskText(withFileFailure(error.message))) || otherwise;
