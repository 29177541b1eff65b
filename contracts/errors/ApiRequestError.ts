import { record } from '../values/records';
import { SUBACCOUNT_LIMIT, saysSubaccountLimit, wordHttpError } from './describeHttpError';
import { ERROR_MESSAGE_FIELDS, HTTP_STATUS_FIELDS, replyTexts, walkErrorPayload } from './errorPayload';
import type { Wording } from './Message';
import { WordedError } from './WordedError';

/** The error of every failed service call. `message` is for the user; code tests the other fields. */
export class ApiRequestError extends WordedError {
  /** "TimeoutError" and "AbortError" mark a call that ran out of time or was cancelled. */
  override name = 'ApiRequestError';
  /** 0 when no HTTP answer came. */
  readonly status: number;
  /** The parsed reply, or `{ code }` when there was none. */
  readonly payload: unknown;

  /** Words the reply, unless the caller has a better sentence for it. */
  constructor(status: number, payload: unknown, wording: string | Wording = wordHttpError(status, payload)) {
    const said = typeof wording === 'string' ? { ...wordHttpError(status, payload), text: wording } : wording;
    // A caller's sentence about points would send a sub-account to recharge.
    const { text, reason } = saysSubaccountLimit(replyTexts(payload)) ? SUBACCOUNT_LIMIT : said;
    super(text, { reason });
    this.status = status;
    this.payload = payload;
  }
}

function statusNumber(value: unknown): number | null {
  if (typeof value !== 'number' && typeof value !== 'string') return null;
  const status = Number(value);
  return Number.isInteger(status) && status >= 100 && status <= 599 ? status : null;
}

function statusWithin(value: unknown): number | null {
  return typeof value === 'string' ? statusNumber(/HTTP\s*(\d{3})(?!\d)/i.exec(value)?.[1]) : null;
}

/** The HTTP status that an error holds anywhere, in a field or in a text such as "HTTP 502". */
export function httpStatusOf(error: unknown): number | null {
  let status: number | null = null;
  walkErrorPayload(error, (value) => {
    const fields = record(value);
    const candidates = fields
      ? [
          ...HTTP_STATUS_FIELDS.map((field) => statusNumber(fields[field])),
          ...ERROR_MESSAGE_FIELDS.map((field) => statusWithin(fields[field])),
        ]
      : [statusWithin(value)];
    status = candidates.find((found) => found !== null) ?? null;
    return status !== null;
  });
  return status;
}

/** Like `httpStatusOf`, but a request that got no answer keeps its 0. */
export function apiErrorStatus(error: unknown): number | null {
  if (error instanceof ApiRequestError && Number.isInteger(error.status)) return error.status;
  return httpStatusOf(error);
}
