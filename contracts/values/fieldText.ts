import { asPlainObject } from './records';

/**
 * Readers for loosely shaped records, such as replies that name one field in several ways. They differ in
 * what stops the search: see each one.
 */

function isFilled(value: unknown): boolean {
  if (value === null || value === undefined) return false;
  if (typeof value === 'string') return value.trim() !== '';
  return !(Array.isArray(value) && value.length === 0);
}

/** A text or a finite number as trimmed text; anything else gives an empty text. */
export function contentFieldText(value: unknown): string {
  if (typeof value === 'string') return value.trim();
  return Number.isFinite(value) ? String(value) : '';
}

/** The first field that holds a non-blank text or a number; blank fields are passed over. */
export function recordText(source: unknown, names: readonly string[], fallback = ''): string {
  const fields = asPlainObject(source);
  for (const name of names) {
    const text = contentFieldText(fields[name]);
    if (text !== '') return text;
  }
  return fallback;
}

/** The first field that is given at all: one that holds only blanks ends the search with an empty text. */
export function firstFieldText(source: unknown, names: readonly string[]): string {
  const fields = asPlainObject(source);
  for (const name of names) {
    const value = fields[name];
    if (value === null || value === undefined || value === '') continue;
    return typeof value === 'boolean' ? String(value) : contentFieldText(value);
  }
  return '';
}

/** The first field that is neither absent nor blank, unchanged. */
export function firstPresentValue(source: unknown, names: readonly string[]): unknown {
  const fields = asPlainObject(source);
  return names.map((name) => fields[name]).find(isFilled);
}

/** The non-blank texts and the numbers other than 0 of a list; anything but a list gives an empty one. */
export function textList(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  return value.map((item) => (item === 0 ? '' : contentFieldText(item))).filter((text) => text !== '');
}

/** Each name in snake case, followed by its camel-case form. */
export const bothCases = (...names: string[]): string[] =>
  names.flatMap((name) => [name, name.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())]);

export const isNonBlankText = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '';
