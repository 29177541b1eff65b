import { maskText } from './maskText';

/** An error's message for a page, without tokens and addresses. */
export const maskedMessage = (error: unknown, otherwise: string): string =>
  (error instanceof Error && maskText(error.message)) || otherwise;
