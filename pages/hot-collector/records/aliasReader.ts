import type { PlainRecord } from '../../../contracts/values/records';

/** Thousands of rows share the same few keys. */
const foldedNames = new Map<string, string>();

function fold(name: string): string {
  let folded = foldedNames.get(name);
  if (folded === undefined) {
    folded = name.toLowerCase().replace(/[\s_-]/g, '');
    foldedNames.set(name, folded);
  }
  return folded;
}

/**
 * Returns `aliasField` for a record: the trimmed text of the first alias that is present, ignoring case, spaces,
 * "_" and "-". An empty text counts as present.
 */
export function aliasReader(source: PlainRecord): (aliases: readonly string[]) => string {
  const values = new Map<string, unknown>();
  for (const [key, value] of Object.entries(source)) {
    if (value !== undefined && value !== null && !values.has(fold(key))) values.set(fold(key), value);
  }
  return (aliases) => {
    const name = aliases.find((alias) => values.has(fold(alias)));
    return name === undefined ? '' : String(values.get(fold(name))).trim();
  };
}
