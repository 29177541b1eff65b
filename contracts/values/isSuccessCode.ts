import { isNonBlankText } from './fieldText';

/** Whether the `code` of the service's `{ code, data }` reports success. Failures can arrive with status 200. */
export function isSuccessCode(code: unknown): boolean {
  if (code === undefined || code === 0 || code === '0') return true;
  const isNumeric = typeof code === 'number' || isNonBlankText(code);
  return isNumeric && Number(code) >= 200 && Number(code) <= 299;
}
