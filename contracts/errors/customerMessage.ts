import {
  DEVICE_REPLACED_MESSAGE,
  FIRST_FRAME_NEEDED_MESSAGE,
  GENERATION_TIMEOUT_MESSAGE,
  GENERATION_UNAVAILABLE_MESSAGE,
  isDeviceReplacedText,
  isPlainText,
  isTaskUnavailable,
  LOGIN_EXPIRED_MESSAGE,
  LOGIN_EXPIRED_WORDS,
  mentionsMissingFirstFrame,
  SERVICE_UNAVAILABLE_MESSAGE,
  SUBACCOUNT_LIMIT,
  saysSubaccountLimit,
  taskUnavailableMessage,
  WRONG_PASSWORD_MESSAGE,
} from './describeHttpError';
import {
  FILE_SENTENCES,
  GENERIC_FAILURE_MESSAGE,
  holdsWebAddress,
  isTechnicalText,
  safeUserMessage,
  withFileFailure,
} from './safeUserMessage';
import { WordedError } from './WordedError';

/** A refusal of our own. */
export class UserRefusal extends WordedError {
  override readonly name = 'UserRefusal';
}

/** An error's message, or the value itself as text. */
export const errorText = (error: unknown): string =>
  error instanceof Error ? error.message : String(error ?? '');

const maskAddresses = (text: string): string => text.replace(/https?:\/\/[^\s<>"']*/gi, '[素材地址]');

// The gaps are bounded, or a long text would take quadratic time.
const RECOVERY_WORDS =
  /核对|待恢复|恢复原(?:任务|请求)|手动.{0,99}(?:查询|恢复)|请.{0,99}(?:恢复|继续查询|查询原任务)/;

/** Replacements for texts that ask for manual recovery, which the client does automatically. */
const RECOVERY_OUTCOMES: readonly (readonly [RegExp, string])[] = [
  [/已取消|任务取消/, '任务已取消'],
  [/已过期|任务过期/, '任务已过期'],
  [/已完成|生成成功/, '任务已完成'],
  [/生成失败|任务失败|处理失败|已失败/, '生成失败，请稍后重试'],
  [/超时/, '处理超时，结果将自动更新'],
];

/** A task's status line without addresses, technical terms or requests for manual recovery. */
export function sanitizeTaskMessage(text: string | null | undefined): string {
  if (!text) return '';
  if (/^(?:已保存|保存成功|结果已保存)/.test(text)) return maskAddresses(text);
  if (RECOVERY_WORDS.test(text))
    return RECOVERY_OUTCOMES.find(([words]) => words.test(text))?.[1] ?? '正在恢复连接';
  const masked = maskAddresses(text);
  return isTechnicalText(masked) ? GENERIC_FAILURE_MESSAGE : masked;
}

/** A part of the service is down; nothing has to be set up. */
export const asksToWait = (text: string): boolean => /不可用.{0,20}稍后/.test(text);

/** The first matching rule gives the message. */
const RULES: readonly (readonly [(text: string) => boolean, string | ((text: string) => string)])[] = [
  ...FILE_SENTENCES.map(([words, said]) => [(text: string) => words.test(text), said] as const),
  [saysSubaccountLimit, SUBACCOUNT_LIMIT.text],
  [mentionsMissingFirstFrame, FIRST_FRAME_NEEDED_MESSAGE],
  [(text) => asksToWait(text), (text) => text],
  [(text) => /service (?:is )?(?:temporarily )?unavailable/i.test(text), SERVICE_UNAVAILABLE_MESSAGE],
  [
    (text) => isTaskUnavailable(text) || /processor[_\s-]?not[_\s-]?ready/i.test(text),
    taskUnavailableMessage,
  ],
  [isDeviceReplacedText, DEVICE_REPLACED_MESSAGE],
  [(text) => /failed to fetch|fetch failed|network/i.test(text), '网络连接失败，请检查网络后重试'],
  [(text) => /线路|上游/.test(text) && !holdsWebAddress(text), GENERATION_UNAVAILABLE_MESSAGE],
  [(text) => LOGIN_EXPIRED_WORDS.test(text), LOGIN_EXPIRED_MESSAGE],
  [
    (text) => /(?:wrong|invalid) (?:password|credential)|密码(?:错误|不正确)/i.test(text),
    WRONG_PASSWORD_MESSAGE,
  ],
  [(text) => /forbidden|permission|权限/i.test(text), '当前账号没有权限，请联系主账号或管理员'],
  [(text) => /timeout|超时/i.test(text), GENERATION_TIMEOUT_MESSAGE],
  [
    (text) =>
      /upstream|provider|model failed|grok|上游|系统繁忙|模型[^，。]{0,20}(?:繁忙|失败|异常|错误)/i.test(
        text,
      ),
    '生成服务繁忙，请稍后重试',
  ],
  [isPlainText, (text) => safeUserMessage(text)],
];

/** The sentence for a text from elsewhere: a task's reply, or a record that was stored without a reason. */
export function customerMessage(said: string): string {
  const text = sanitizeTaskMessage(withFileFailure(said));
  const say = RULES.find(([holds]) => holds(text))?.[1] ?? GENERIC_FAILURE_MESSAGE;
  return typeof say === 'string' ? say : say(text);
}
