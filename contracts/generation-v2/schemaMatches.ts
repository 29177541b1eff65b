import { record } from '../values/records';

/**
 * Which keys a published record may have beyond the expected ones. Annotations are "description" and "label",
 * which the service may word as it likes.
 */
export type ExtraKeys = 'any' | 'annotations' | 'none';

/**
 * Where a published value first differs from the expected one, as a path such as ".properties.model.const";
 * null when it doesn't. The order of lists never counts.
 */
export function schemaMismatch(actual: unknown, expected: unknown, extraKeys: ExtraKeys): string | null {
  if (Array.isArray(expected)) return listMismatch(actual, expected, extraKeys);
  const wanted = record(expected);
  if (!wanted) return actual === expected ? null : '';
  const found = record(actual);
  if (!found) return '';
  const keys = Object.keys(wanted);
  for (const key of keys) {
    const mismatch = Object.hasOwn(found, key) ? schemaMismatch(found[key], wanted[key], extraKeys) : '';
    if (mismatch !== null) return `.${key}${mismatch}`;
  }
  if (extraKeys === 'any') return null;
  const foundKeys = Object.keys(found);
  if (foundKeys.length === keys.length) return null;
  const isExtra = (key: string) =>
    !Object.hasOwn(wanted, key) &&
    !(extraKeys === 'annotations' && (key === 'description' || key === 'label'));
  const extra = foundKeys.find(isExtra);
  return extra === undefined ? null : `.${extra}`;
}

function listMismatch(actual: unknown, expected: unknown[], extraKeys: ExtraKeys): string | null {
  if (!Array.isArray(actual) || actual.length !== expected.length) return '';
  // Services publish lists in the usual order, so the element in the same place nearly always matches.
  const index = expected.findIndex(
    (wanted, place) =>
      schemaMismatch(actual[place], wanted, extraKeys) !== null &&
      !actual.some((item) => schemaMismatch(item, wanted, extraKeys) === null),
  );
  return index < 0 ? null : `[${index}]${schemaMismatch(actual[index], expected[index], extraKeys)}`;
}

/** Whether a value holds everything expected; records may hold more. */
export function schemaMatches(actual: unknown, expected: unknown): boolean {
  return schemaMismatch(actual, expected, 'any') === null;
}

/**
 * Whether two schemas ask for the same, whatever their descriptions and labels.
 * @public
 */
export function workflowSchemaMatches(actual: unknown, expected: unknown): boolean {
  return schemaMismatch(actual, expected, 'annotations') === null;
}
