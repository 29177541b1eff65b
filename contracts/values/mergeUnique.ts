type Merged<Tables> = Tables extends [infer First, ...infer Rest] ? First & Merged<Rest> : unknown;

/** Merges tables like a spread, but throws on a duplicate key instead of keeping the last value. */
export function mergeUnique<Tables extends object[]>(...tables: Tables): Merged<Tables> {
  const merged = new Map<string, unknown>();
  for (const [key, value] of tables.flatMap((table) => Object.entries(table))) {
    if (merged.has(key)) throw new Error(`Duplicate key: ${key}`);
    merged.set(key, value);
  }
  return Object.fromEntries(merged) as Merged<Tables>;
}
