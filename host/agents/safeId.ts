export const isSafeId = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-]{1,128}$/.test(value);

/** Guards every id that becomes part of a path or an address. */
export function safeId(value: unknown): string {
  if (!isSafeId(value)) throw new Error('INVALID_IDENTIFIER');
  return value;
}
