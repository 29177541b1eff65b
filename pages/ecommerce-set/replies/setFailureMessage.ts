import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { errorText } from '../../../contracts/errors/customerMessage';
import { saysSubaccountLimit } from '../../../contracts/errors/describeHttpError';
import { ecommerceSetErrorText } from '../../../contracts/errors/ecommerceSetErrorText';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { asPlainObject } from '../../../contracts/values/records';
import type { Message, MessageReason } from '../../ui/Tone';
import { replyErrorMessage } from './setReplies';

export type SetRequestKind = 'analysis' | 'generation';

const RETRYABLE_STATUSES: readonly unknown[] = [0, 408, 429, 502, 503, 504];
const NETWORK_WORDS =
  /failed to fetch|network ?error|load failed|econnreset|econnrefused|etimedout|socket hang up|网络中断|网络异常/i;

/** A retryable failure keeps the request and queries it again. It never leads to a second submission. */
export const isRetryableSetFailure = (error: unknown): boolean =>
  RETRYABLE_STATUSES.includes(apiErrorStatus(error)) || NETWORK_WORDS.test(errorText(error));

/** What the service's own phrases mean, after `ecommerceSetErrorText` has shortened them. */
const PHRASES: Readonly<Record<string, MessageReason>> = {
  积分不足: 'points',
  服务响应超时: 'timeout',
  网络异常: 'offline',
  权限不足: 'refused',
};

const NO_PERMISSION_MESSAGE = '权限不足，当前账号暂不能使用该功能。';

/** Where the sets have more to say than other pages. */
const SENTENCES: { readonly [reason in MessageReason]?: string } = {
  points: '积分不足，请充值或续费后重试。',
  timeout: '服务响应超时，任务可能仍在后台处理中，请到任务记录查看。',
  offline: '网络故障，任务可能仍在后台处理中，客户端不会重复提交。',
};

/** The message for a thrown error or a failed reply. */
export function setFailureMessage(failure: unknown): Message {
  const { said } = asPlainObject(failure);
  // Stored for a later sign-in, as it was worded.
  if (said) return said as Message;
  const words = failure instanceof Error ? failure.message : replyErrorMessage(failure);
  if (saysSubaccountLimit(words)) return failureMessage(words);
  if (failure instanceof Error) {
    const message = failureMessage(failure);
    const isForbidden = apiErrorStatus(failure) === 403;
    const text = isForbidden ? NO_PERMISSION_MESSAGE : SENTENCES[message.reason ?? 'other'];
    return { ...message, text: text ?? message.text };
  }
  const phrase = ecommerceSetErrorText(words);
  const reason = PHRASES[phrase] ?? 'other';
  const text = reason === 'refused' ? NO_PERMISSION_MESSAGE : SENTENCES[reason];
  return { text: text ?? phrase, tone: 'error', reason };
}
