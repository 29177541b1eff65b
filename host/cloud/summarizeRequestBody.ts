/*
 * Turns a request body into a form fit for the log. Binary bodies shrink to their size and text
 * that is not JSON is masked as a whole; parsed JSON is walked recursively, with each field's name
 * deciding how its value is shown.
 */
import { type PlainRecord, record } from '../../contracts/values/records';
import { maskText } from './maskText';
import { isSecretField, isUserTextField } from './privateFields';

/** Summarises a request for the diagnostic log: sizes and counts, never texts or files. */
export function summarizeRequestBody(body: unknown, binary = false): unknown {
  if (body === undefined || body === null || body === '') return null;
  if (binary || typeof body !== 'string') return { binary: true, size: byteLength(body) };
  let parsed: unknown;
  try {
    parsed = JSON.parse(body);
  } catch {
    return maskText(body);
  }
  return summarize(parsed);
}

const byteLength = (body: unknown): number => {
  if (typeof body === 'string') return Buffer.byteLength(body);
  return ArrayBuffer.isView(body) || body instanceof ArrayBuffer ? body.byteLength : 0;
};

function summarizeFields(fields: PlainRecord): PlainRecord {
  return Object.fromEntries(
    Object.entries(fields).map(([name, value]) => {
      // Comes first, so a secret whose name also fits a later rule reveals neither length nor
      // count.
      if (isSecretField(name)) return [name, '<redacted>'];
      if (isUserTextField(name)) {
        return [`${name}_len`, typeof value === 'string' ? value.length : 0];
      }
      // Only arrays are counted. A single address gives 0: image_url: "x" becomes image_url_count:
      // 0.
      if (/url|image|video|audio|file|asset|base64/i.test(name)) {
        return [`${name}_count`, Array.isArray(value) ? value.length : 0];
      }
      if (name === 'params') return ['params_keys', Object.keys(record(value) ?? {})];
      return [name, summarize(value)];
    }),
  );
}

/**
 * Numbers, booleans and null pass unchanged; strings are masked even under a harmless name.
 */
function summarize(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(summarize);
  const fields = record(value);
  if (fields) return summarizeFields(fields);
  return typeof value === 'string' ? maskText(value) : value;
}
