import { asPlainObject, type PlainRecord } from '../values/records';

/** The fields of a reply, whether or not they are wrapped in `data`. */
export function collectorPayload(reply: unknown): PlainRecord {
  const outer = asPlainObject(reply);
  const data = asPlainObject(outer.data);
  return Object.keys(data).length > 0 ? data : outer;
}

/** The list of a reply: the reply itself, one of `keys`, or the same inside `data`. */
export function listFromPayload(reply: unknown, keys: readonly string[]): unknown[] {
  const candidates = [reply, asPlainObject(reply).data].flatMap((value) => [
    value,
    ...keys.map((key) => asPlainObject(value)[key]),
  ]);
  return candidates.find(Array.isArray) ?? [];
}
