import { apiErrorStatus } from '../../contracts/errors/ApiRequestError';
import { customerMessage, errorText, UserRefusal } from '../../contracts/errors/customerMessage';
import { type Message, noMessage } from '../ui/Tone';

export const GENERIC_FAILURE = '生成失败，请稍后重试。';
export const CHANNEL_CLOSED = '数字人口播生成通道暂未开通，请联系管理员处理。';

export const isTimeoutError = (error: unknown): boolean =>
  /time-?out|timed out|HTTP (?:408|502|504)|超时/i.test(errorText(error));

export const isTransientError = (error: unknown): boolean =>
  isTimeoutError(error) ||
  /操作失败|服务器连接失败|fetch failed|network|暂时不可用|稍后重试/i.test(errorText(error));

/** Only these answers prove that a submission was not accepted. */
export const isDefiniteRejection = (error: unknown): boolean =>
  [400, 401, 403, 404, 422].includes(apiErrorStatus(error) ?? 0);

/** Keeps provider, channel and key details from the user. */
export function toUserFacingDigitalHumanError(error: unknown, fallback = GENERIC_FAILURE): string {
  if (error instanceof UserRefusal) return error.message;
  const general = customerMessage(error);
  const combined = `${errorText(error)}\n${general}`;
  if (/unauthorized|请先登录|登录(?:状态)?已失效|未登录/i.test(combined)) return general;
  if (/not configured|processor[_-]?not[_-]?(?:configured|ready)|处理通道暂未开通/i.test(combined)) {
    return fallback === GENERIC_FAILURE ? CHANNEL_CLOSED : fallback;
  }
  const isInternal =
    /upstream[_-]?(?:voice[_-]?id|key)|api[_-]?base|\b(?:upstream|provider|channel|key)\b|上游/i;
  return isInternal.test(combined) ? fallback : general;
}

/** Drops a message about a closed channel, once the options say that it is open. */
export const stripChannelNotice = (message: Message): Message =>
  /生成通道暂未开通|视频生成服务暂未开通/.test(message.text) ? noMessage : message;
