import { maskText } from './maskText';

/** What a page is told of a failure: no login, no address. */
export const maskedMessage = (error: unknown, otherwise: string): string =>
  (error instanceof Error && maskText(error.message)) || otherwise;
