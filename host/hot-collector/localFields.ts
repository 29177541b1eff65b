import { FIRST_ON_LIST_WORDS } from '../../contracts/hot-collector/fieldNames';
import { isHttpUrlWithHost } from '../../contracts/values/addresses';
import { asArray, type PlainRecord, record } from '../../contracts/values/records';

// Readers for untrusted rows. None of them fails, whatever the value.

/** Avoids `String` on objects: parsed JSON can shadow their `toString`. */
function textOf(value: unknown): string {
  if (Array.isArray(value)) return value.map(textOf).join(',');
  return value === undefined || typeof value === 'object' ? '' : String(value);
}

/** The value as one line of at most `limit` characters. */
export const localString = (value: unknown, limit: number): string =>
  textOf(value).replace(/\s+/g, ' ').trim().slice(0, limit);

/** The value of the first key that is neither absent, null nor the empty text. */
export const localValue = (row: PlainRecord, keys: readonly string[]): unknown =>
  keys.map((key) => row[key]).find((value) => value !== undefined && value !== null && value !== '');

export const localFieldString = (row: PlainRecord, keys: readonly string[], limit: number): string =>
  localString(localValue(row, keys), limit);

/** A whole number that is not negative, else the fallback. */
export function localNumber(value: unknown, fallback = 0): number {
  const number = typeof value === 'object' ? Number.NaN : Number(value);
  return Number.isFinite(number) && number >= 0 ? Math.floor(number) : fallback;
}

export const localBool = (value: unknown): boolean =>
  FIRST_ON_LIST_WORDS.includes(textOf(value).trim().toLowerCase());

/** An http(s) address as it was written, else the empty text. */
export function localSafeUrl(value: unknown): string {
  const address = localString(value, 1000);
  return address && isHttpUrlWithHost(address) ? address : '';
}

export const localDedupeKey = (batchId: string, productUrl: string): string =>
  `${batchId}|${productUrl}`.toLowerCase();

export function hotProductPayloadItems(payload: PlainRecord): unknown[] {
  const products = asArray(payload.products);
  return products.length > 0 ? products : asArray(payload.items);
}

const localHotProductSensitiveKeys = new Set([
  'cookie',
  'cookies',
  'token',
  'access_token',
  'authorization',
  'auth',
  'secret',
  'password',
  'passwd',
  'localstorage',
  'sessionstorage',
  'session',
  'captcha',
  'sms',
  'headers',
  'request_headers',
  'account_id',
]);

export const isSensitiveKey = (key: string): boolean =>
  localHotProductSensitiveKeys.has(key.trim().toLowerCase());

/** A JSON value with bounded lists and texts, and without sensitive keys at any depth. */
export function sanitizeLocalPayload(value: unknown): unknown {
  if (Array.isArray(value)) return value.slice(0, 200).map(sanitizeLocalPayload);
  if (typeof value === 'string') return value.slice(0, 1000);
  const fields = record(value);
  if (!fields) return value;
  return Object.fromEntries(
    Object.entries(fields)
      .filter(([key]) => !isSensitiveKey(key))
      .map(([key, member]) => [key.slice(0, 80), sanitizeLocalPayload(member)]),
  );
}
