import { apiErrorStatus } from '../../contracts/errors/ApiRequestError';
import { errorText, UserRefusal } from '../../contracts/errors/customerMessage';
import { failureMessage } from '../../contracts/errors/failureMessage';
import { isServiceRefusal } from '../../contracts/errors/unknownOutcome';
import { type Message, noMessage } from '../ui/Tone';

export const GENERIC_FAILURE = '生成失败，请稍后重试。';
export const CHANNEL_CLOSED = '数字人口播生成通道暂未开通，请联系管理员处理。';

export const isTimeoutError = (error: unknown): boolean => failureMessage(error).reason === 'timeout';

const TRANSIENT: readonly unknown[] = ['timeout', 'offline', 'outage', 'busy'];

export const isTransientError = (error: unknown): boolean => TRANSIENT.includes(failureMessage(error).reason);

const REFUSING = [400, 401, 402, 403, 404, 422];

/** Only these answers of the service itself prove that a submission was not accepted. */
export const isDefiniteRejection = (error: unknown, requestId: string): boolean =>
  REFUSING.includes(apiErrorStatus(error) ?? 0) && isServiceRefusal(error, requestId);

/** Keeps provider, channel and key details from the user. `error` may be a text of the service. */
export function digitalHumanFailure(error: unknown, fallback = GENERIC_FAILURE): Message {
  const said = failureMessage(error, fallback);
  if (error instanceof UserRefusal || said.reason === 'expired') return said;
  const words = `${errorText(error)}\n${said.text}`;
  if (/not configured|processor[_-]?not[_-]?(?:configured|ready)|处理通道暂未开通/i.test(words)) {
    return { ...said, text: fallback === GENERIC_FAILURE ? CHANNEL_CLOSED : fallback };
  }
  const isInternal =
    /upstream[_-]?(?:voice[_-]?id|key)|api[_-]?base|\b(?:upstream|provider|channel|key)\b|上游/i;
  return isInternal.test(words) ? { ...said, text: fallback } : said;
}

/** Drops a message about a closed channel, once the options say that it is open. */
export const stripChannelNotice = (message: Message): Message =>
  /生成通道暂未开通|视频生成服务暂未开通/.test(message.text) ? noMessage : message;
