import { maskText } from './maskText';

/** The masked root cause of an error, for the log. */
export function failureText(error: unknown): string {
  if (!(error instanceof Error)) return maskText(String(error ?? ''));
  if (error.cause) return failureText(error.cause) || maskText(error.message);
  // Several addresses that all refused have a code in common, but no message.
  return maskText(error.message || ('code' in error ? String(error.code) : ''));
}
