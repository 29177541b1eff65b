/*
 * Copies a record without the named fields and leaves the original untouched.
 */
import type { PlainRecord } from '../values/records';

export function withoutFields(fields: PlainRecord, names: readonly string[]): PlainRecord {
  return Object.fromEntries(Object.entries(fields).filter(([name]) => !names.includes(name)));
}
