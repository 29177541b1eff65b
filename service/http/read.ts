/** What a request's body holds is only known once it has been looked at. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The first of the values that is a text with something in it, else the empty text. */
export function text(...values: unknown[]): string {
  return values.find((value): value is string => typeof value === 'string' && value.trim() !== '') ?? '';
}

/** A whole number from a query or body, kept within its bounds. */
export function whole(value: unknown, fallback: number, least: number, most: number): number {
  const number = Number(value ?? fallback);
  return Number.isInteger(number) ? Math.min(most, Math.max(least, number)) : fallback;
}

export const fields = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});
