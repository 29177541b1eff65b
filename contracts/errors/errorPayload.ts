import { record } from '../values/records';

/** The fields of replies and errors that describe a failure, in order of precedence. */
export const ERROR_CODE_FIELDS = [
  'error_code',
  'errorCode',
  'failure_code',
  'failureCode',
  'reason_code',
  'reasonCode',
  'safe_code',
  'safeCode',
  'availability_status',
  'availabilityStatus',
  'code',
] as const;

export const HTTP_STATUS_FIELDS = [
  'http_status',
  'httpStatus',
  'status_code',
  'statusCode',
  'upstream_status',
  'upstreamStatus',
  'status',
] as const;

export const ERROR_MESSAGE_FIELDS = [
  'message',
  'reason',
  'msg',
  'error_message',
  'errorMessage',
  'failure_reason',
  'failureReason',
  'status_message',
  'statusMessage',
  'raw',
] as const;

const NESTED_ERROR_KEYS = ['payload', 'data', 'error', 'detail', 'response', 'result'];
const DEEPEST_LEVEL = 4;

/** Tests a value and the records nested in it, depth first, until a test succeeds. */
export function walkErrorPayload(value: unknown, test: (value: unknown) => boolean): boolean {
  const visited = new Set<object>();
  const walk = (current: unknown, depth: number): boolean => {
    if (test(current)) return true;
    if (typeof current !== 'object' || current === null) return false;
    if (depth >= DEEPEST_LEVEL || visited.has(current)) return false;
    visited.add(current);
    return NESTED_ERROR_KEYS.some(
      (key) => key in current && walk((current as Record<string, unknown>)[key], depth + 1),
    );
  };
  return walk(value, 0);
}

/** What an error carries; anything else is already the payload. */
export function errorPayloadOrSelf(value: unknown): unknown {
  if (!(value instanceof Error)) return value;
  const { payload } = value as { payload?: unknown };
  return payload === undefined ? value : payload;
}

/**
 * All texts within a reply. Field names say nothing about a failure: a refusal also has its `estimated_points`. Nor does
 * `input`, which repeats what an invalid field held.
 */
export function replyTexts(reply: unknown): string {
  const texts: string[] = [];
  try {
    JSON.stringify(reply, (field, value) => {
      if (field === 'input') return undefined;
      if (typeof value === 'string') texts.push(value);
      return value;
    });
  } catch {
    // A reply that refers to itself was made up by a caller; the texts up to there remain.
  }
  return texts.join('\n');
}

/** The sentence in which a reply says what went wrong, if it has one. */
export function errorDetailText(body: unknown): string {
  if (typeof body === 'string') return body;
  const reply = record(body);
  if (!reply) return '';
  for (const field of ['detail', 'reason', 'message', 'msg', 'error']) {
    const text = reply[field];
    if (typeof text === 'string' && text.trim() !== '') return text.trim();
  }
  return '';
}

/** Every message text within an error, in the order of the walk. */
export function collectErrorTexts(error: unknown): string[] {
  const texts: string[] = [];
  walkErrorPayload(error, (value) => {
    if (typeof value === 'string') texts.push(value);
    else if (value instanceof Error) {
      if (value.message) texts.push(value.message);
    } else {
      const fields = record(value);
      for (const field of fields ? ERROR_MESSAGE_FIELDS : []) {
        const text = fields?.[field];
        if (typeof text === 'string') texts.push(text);
      }
    }
    return false;
  });
  return texts;
}

const PERMISSION_CODES = [
  'account_permission_denied',
  'upstream_permission_denied',
  'upstream_failed',
  'processor_not_configured',
] as const;

type PermissionErrorCode = (typeof PERMISSION_CODES)[number];

const PERMISSION_CODE_WITHIN = new RegExp(`(?<![a-z0-9_])(?:${PERMISSION_CODES.join('|')})(?![a-z0-9_])`);

const wholeCode = (value: unknown): string =>
  typeof value === 'string'
    ? (PERMISSION_CODES.find((code) => code === value.trim().toLowerCase()) ?? '')
    : '';

const codeWithin = (value: unknown): string =>
  typeof value === 'string' ? (PERMISSION_CODE_WITHIN.exec(value.toLowerCase())?.[0] ?? '') : '';

/** The service's code for a missing right or a closed generation channel, wherever the error holds it. */
export function permissionErrorCode(error: unknown): PermissionErrorCode | '' {
  let code = '';
  walkErrorPayload(error, (value) => {
    const fields = record(value);
    const candidates = fields
      ? [
          ...ERROR_CODE_FIELDS.map((field) => wholeCode(fields[field])),
          ...ERROR_MESSAGE_FIELDS.map((field) => codeWithin(fields[field])),
        ]
      : [codeWithin(value)];
    code = candidates.find((found) => found !== '') ?? '';
    return code !== '';
  });
  return code as PermissionErrorCode | '';
}
