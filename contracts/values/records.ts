export type PlainRecord = Record<string, unknown>;

/** The value itself when it is an object other than a list; otherwise null. */
export function record(value: unknown): PlainRecord | null {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as PlainRecord) : null;
}

/** Like `record`, with an empty record for anything else: for replies that are read field by field. */
export function asPlainObject(value: unknown): PlainRecord {
  return record(value) ?? {};
}

/**
 * Whether a value is a record of data and nothing more. Files, dates and maps are objects too, but copying
 * their fields would lose them. Only a plain record's prototype is the root one, whichever window made it.
 */
export function isPlainObject(value: unknown): value is PlainRecord {
  if (!record(value)) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}

/** Freezes a value deeply, so that it can be shared. */
export function frozen<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null) return value;
  Object.values(value).forEach(frozen);
  return Object.freeze(value);
}

/** The records in a list; none for anything but a list. */
export function recordsIn(value: unknown): PlainRecord[] {
  return Array.isArray(value) ? value.filter(isPlainObject) : [];
}

/** The value itself when it is a list; otherwise an empty one. */
export const asArray = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Equal when stored as JSON, so the order of fields counts. */
export const isSameJson = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);
