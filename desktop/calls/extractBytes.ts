import type { Place } from './messages';

type Path = Place[0];

function isPlain(value: object): value is Record<string, unknown> {
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}

function holds(value: unknown, isBytes: (value: object) => boolean): boolean {
  if (typeof value !== 'object' || value === null) return false;
  if (isBytes(value)) return true;
  if (Array.isArray(value)) return value.some((item) => holds(item, isBytes));
  return isPlain(value) && Object.values(value).some((item) => holds(item, isBytes));
}

/** Splits a value into its JSON form, with null in place of bytes, and the bytes with their paths. */
export function extractBytes<Bytes extends object>(
  value: unknown,
  isBytes: (value: object) => value is Bytes,
): { value: unknown; found: { path: Path; bytes: Bytes }[] } {
  const found: { path: Path; bytes: Bytes }[] = [];
  // Most calls have no bytes and need no copy.
  if (!holds(value, isBytes)) return { value, found };

  const without = (part: unknown, path: Path): unknown => {
    if (typeof part !== 'object' || part === null) return part;
    if (isBytes(part)) {
      found.push({ path, bytes: part });
      return null;
    }
    if (Array.isArray(part)) return part.map((item, index) => without(item, [...path, index]));
    if (!isPlain(part)) return part;
    return Object.fromEntries(
      Object.entries(part).map(([key, item]) => [key, without(item, [...path, key])]),
    );
  };
  return { value: without(value, []), found };
}

/** Puts the bytes back at their paths and returns the value, which may be the bytes themselves. */
export function withBytes(value: unknown, found: { path: Path; bytes: unknown }[]): unknown {
  let whole = value;
  for (const { path, bytes } of found) {
    const last = path.at(-1);
    if (last === undefined) {
      whole = bytes;
      continue;
    }
    // Follow own properties only: a path could name `__proto__`.
    let holder = whole;
    for (const step of path.slice(0, -1)) holder = own(holder, step);
    if (own(holder, last) === null) (holder as Record<string | number, unknown>)[last] = bytes;
  }
  return whole;
}

function own(holder: unknown, step: string | number): unknown {
  if (typeof holder === 'object' && holder !== null && Object.hasOwn(holder, step)) {
    return (holder as Record<string | number, unknown>)[step];
  }
  throw new Error('The call names a place that it does not have');
}
