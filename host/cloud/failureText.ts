import { maskText } from './maskText';

/** What went wrong, for the log: the reason beneath a general "failed" where there is one. */
export function failureText(error: unknown): string {
  if (!(error instanceof Error)) return maskText(String(error ?? ''));
  if (error.cause) return failureText(error.cause) || maskText(error.message);
  // Several addresses that all refused have a code in common, but no message.
  return maskText(error.message || ('code' in error ? String(error.code) : ''));
}
