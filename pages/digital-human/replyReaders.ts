/*
 * Reads text, numbers and booleans from a reply whose fields may stand at the top or inside
 * `data`, where `data` comes first.
 */
import { recordText } from '../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord } from '../../contracts/values/records';

/** A reply's own fields with those of its `data` laid over them. */
export const laidOver = (reply: unknown): PlainRecord => ({
  ...asPlainObject(reply),
  ...asPlainObject(asPlainObject(reply).data),
});

/**
 * The second lookup lets a filled field at the top stand in for an empty one in `data`.
 */
export const readReplyText = (reply: unknown, keys: readonly string[], fallback = ''): string =>
  recordText(laidOver(reply), keys) || recordText(reply, keys, fallback);

export function readReplyNumber(reply: unknown, keys: readonly string[], fallback = 0): number {
  // `Number('')` is 0, so empty text is turned into NaN first; otherwise a missing field would
  // pass for a real zero.
  const number = Number(readReplyText(reply, keys) || Number.NaN);
  return Number.isFinite(number) ? number : fallback;
}

/**
 * Takes the first key that holds a real boolean and passes over values such as 'true' or 1.
 */
export function readReplyBool(reply: unknown, keys: readonly string[], fallback = false): boolean {
  const view = laidOver(reply);
  return keys.map((key) => view[key]).find((value) => typeof value === 'boolean') ?? fallback;
}
