import { errorText } from './customerMessage';
import {
  LOGIN_EXPIRED_MESSAGE,
  LOGIN_EXPIRED_WORDS,
  SUBACCOUNT_LIMIT,
  saysSubaccountLimit,
} from './describeHttpError';
import type { Message, MessageReason, Tone, Wording } from './Message';
import {
  FILE_SENTENCES,
  GENERIC_FAILURE_MESSAGE,
  holdsWebAddress,
  isTechnicalText,
  withFileFailure,
} from './safeUserMessage';
import { WordedError } from './WordedError';

/** Failures that nobody has to do anything about. */
const TONES: { readonly [reason in MessageReason]?: Tone } = {
  unconfirmed: 'working',
  cancelled: 'neutral',
  outdated: 'warning',
  repeated: 'warning',
};

/** For texts of the service; everything else has its reason. */
export const saysPointsMissing = (text: string): boolean => /(?:余额|额度|点数|积分)不足/.test(text);

/** The first matching rule words an error of the host, the browser or the system. */
const RULES: readonly (readonly [RegExp, text: string, MessageReason])[] = [
  ...FILE_SENTENCES,
  [/failed to fetch|fetch failed|network/i, '网络连接失败，请检查网络后重试', 'offline'],
  [LOGIN_EXPIRED_WORDS, LOGIN_EXPIRED_MESSAGE, 'expired'],
];

function wordForeignError(error: unknown, otherwise: string): Wording {
  const original = errorText(error).trim();
  const text = withFileFailure(original);
  const rule = RULES.find(([words]) => words.test(text));
  if (rule) return { text: rule[1], reason: rule[2] };
  if (saysSubaccountLimit(text)) return SUBACCOUNT_LIMIT;
  // The host's own sentences are Chinese, and may name a file.
  const isReadable = /[\u4e00-\u9fa5]/.test(text) && !isTechnicalText(text) && !holdsWebAddress(text);
  if (saysPointsMissing(text)) return { text: isReadable ? text : otherwise, reason: 'points' };
  return { text: isReadable ? text : otherwise, reason: text === original ? 'other' : 'storage' };
}

/**
 * What a screen, a card or a ticket says of anything that was thrown. Nothing rewords it afterwards: pass the whole
 * message on, and use `asRecorded` to store it. `otherwise` stands for an error that says nothing to users.
 */
export function failureMessage(error: unknown, otherwise = GENERIC_FAILURE_MESSAGE): Message {
  const { text, reason } =
    error instanceof WordedError
      ? { text: error.message, reason: error.reason }
      : wordForeignError(error, otherwise);
  const saysNothing = text === '' || text === GENERIC_FAILURE_MESSAGE;
  return { text: saysNothing ? otherwise : text, tone: TONES[reason] ?? 'error', reason };
}

/** For a sentence that goes on after `text`. */
export const withoutFullStop = (text: string): string => text.replace(/。$/, '');
