import { asPlainObject } from '../values/records';
import { ERROR_CODE_FIELDS, errorDetailText, permissionErrorCode, replyTexts } from './errorPayload';
import type { MessageReason, Wording } from './Message';
import { GENERIC_FAILURE_MESSAGE, holdsWebAddress, safeUserMessage } from './safeUserMessage';
import { isLegacyOutcomeUnknown, SUBMISSION_UNCONFIRMED_MESSAGE } from './unknownOutcome';

export const taskUnavailableMessage = '该功能处理通道暂未开通，请联系客服处理';
export const GENERATION_UNAVAILABLE_MESSAGE = '生成服务暂时不可用，请稍后重试';
export const SERVICE_UNAVAILABLE_MESSAGE = '当前服务暂不可用，请稍后重试';
export const GENERATION_TIMEOUT_MESSAGE = '生成服务响应超时，请稍后重试';
export const LOGIN_EXPIRED_MESSAGE = '登录状态已失效，请重新登录后重试';
export const LOGIN_EXPIRED_WORDS = /unauthorized|请(?:先|重新)登录|登录(?:状态)?已失效|未登录/i;
export const DEVICE_REPLACED_MESSAGE = '账号已在其他设备登录，本设备已下线';
export const WRONG_PASSWORD_MESSAGE = '账号或密码错误';
export const FIRST_FRAME_NEEDED_MESSAGE = '当前视频模型需要 1 张首帧图，请上传参考图片后再生成。';

/** The text names a first frame and says that one is needed. */
export const mentionsMissingFirstFrame = (text: string): boolean =>
  /首帧|first[_\s-]?frame/i.test(text) && /必须|需要|缺少|提供|上传|required|missing/i.test(text);

const DEVICE_REPLACED_WORDS = /其他设备|新设备登录|本设备已下线|设备被替换|设备已替换/;
const mentionsReplacedDevice = (lowerText: string): boolean =>
  lowerText.includes('device') && /replac|kicked|other|offline/.test(lowerText);

export const isDeviceReplacedText = (text: string): boolean =>
  DEVICE_REPLACED_WORDS.test(text) || mentionsReplacedDevice(text.toLowerCase());

/** The text says that the service has no channel for this kind of work. */
export const isTaskUnavailable = (text: string): boolean =>
  /not_configured|disabled|unavailable|(?:processor|feature|model|provider|channel)-not-configured/.test(
    text.toLowerCase().replace(/\s+/g, '_'),
  ) || /未开通|未配置|暂未开放|不可用|已禁用/.test(text);

/** Also the wording of the validator that refuses a ticket for its length. */
export const isContentTooLongText = (text: string): boolean =>
  /string_too_long|at most 5000|body["',:[\]\s]+content|内容过长/i.test(text);

const withFullStop = (text: string): string => (text.endsWith('。') ? text : `${text}。`);

interface FailedReply {
  status: number;
  payload: unknown;
  /** The sentence and the error codes, or without a sentence all texts of the reply. */
  body: string;
  lowerBody: string;
  /** The reply's own sentence, if it has one. */
  detail: string;
  /** The sentence, or without one all texts of the reply. */
  text: string;
}

interface WordingRule {
  when(reply: FailedReply): boolean;
  say: string | ((reply: FailedReply) => string);
  reason: MessageReason;
}

const UPSTREAM_WORDS = /upstream|provider|model failed|grok|internal channel|internal route/i;
const OUTPUT_COUNT_WORDS = /output[_\s-]?count|输出张数|输出数量/i;
const VERIFICATION_WORDS = /captcha|sms|verif(?:ication|y)[_\s-]?code|验证码|短信/i;
const NOT_CONFIGURED_WORDS =
  /(?:processor|feature|model)[_\s-]?not[_\s-]?configured|processor[_\s-]?not[_\s-]?ready/i;
/** A short plain sentence: no address, markup or code. */
const PLAIN_SENTENCE = /^[\u4e00-\u9fa5，。、“”：（）()\s\w.-]+$/;

const OUTPUT_COUNT_MESSAGE = '输出张数未通过服务端校验，请联系管理员确认生成规则';
const TASK_FIELDS_MESSAGE = '任务参数未通过服务端校验，请联系管理员确认接口规则';
const POINTS_MISSING_MESSAGE = '额度不足或扣点校验未通过';
const REFUSED_MESSAGE = '请求被拒绝，请稍后重试';

/**
 * The service words the limits of a sub-account alike: for a task, for a day and in total. Only the last one can be
 * raised by the main account, so the advice to ask for it is left to places that know which one it is.
 */
export const saysSubaccountLimit = (text: string): boolean => text.includes('子账号额度不足');
export const SUBACCOUNT_LIMIT: Wording = {
  text: '子账号额度不足',
  reason: 'points',
};

const saysWrongPassword = ({ text, lowerBody }: FailedReply): boolean =>
  text.includes('密码错误') || /invalid credential|wrong password/.test(lowerBody);

/** The first matching rule gives the message. */
const WORDING_RULES: readonly WordingRule[] = [
  {
    when: ({ payload }) => isLegacyOutcomeUnknown(payload),
    say: SUBMISSION_UNCONFIRMED_MESSAGE,
    reason: 'unconfirmed',
  },
  {
    when: ({ payload }) => permissionErrorCode(payload) === 'account_permission_denied',
    say: '当前账号没有权限，请联系管理员',
    reason: 'refused',
  },
  {
    when: ({ payload }) => /^upstream_/.test(permissionErrorCode(payload)),
    say: GENERATION_UNAVAILABLE_MESSAGE,
    reason: 'outage',
  },
  {
    // The same request would be refused every time.
    when: ({ body }) => body.includes('UPLOAD_REUPLOAD_REQUIRED'),
    say: '服务端已没有这些素材，请在表单中重新选择后生成',
    reason: 'refused',
  },
  { when: ({ text }) => mentionsMissingFirstFrame(text), say: FIRST_FRAME_NEEDED_MESSAGE, reason: 'refused' },
  { when: ({ text }) => NOT_CONFIGURED_WORDS.test(text), say: taskUnavailableMessage, reason: 'refused' },
  {
    // Such as a picture's prompt. The field of a ticket is `content`.
    when: ({ status, text }) =>
      status === 422 && /string_too_long/i.test(text) && /body["',:[\]\s]+(?!content)\w/i.test(text),
    say: '填写的文字过长，请缩短后重试',
    reason: 'refused',
  },
  {
    when: ({ status, text }) => status === 422 && isContentTooLongText(text),
    say: '工单内容过长，请缩短描述或取消诊断日志后重试',
    reason: 'refused',
  },
  {
    when: ({ text, lowerBody }) => DEVICE_REPLACED_WORDS.test(text) || mentionsReplacedDevice(lowerBody),
    say: DEVICE_REPLACED_MESSAGE,
    reason: 'expired',
  },
  {
    when: ({ status, text }) => status === 502 && /(?:提示词|内容)正在审核/.test(text),
    say: '提示词正在审核，请稍后重试',
    reason: 'busy',
  },
  { when: ({ status }) => status === 402, say: POINTS_MISSING_MESSAGE, reason: 'points' },
  {
    when: ({ status, lowerBody }) => status === 0 || /failed to fetch|fetch failed|network/.test(lowerBody),
    say: '服务器连接失败，请稍后重试',
    reason: 'offline',
  },
  {
    when: ({ text }) => (UPSTREAM_WORDS.test(text) || /上游|线路|模型/.test(text)) && !holdsWebAddress(text),
    say: GENERATION_UNAVAILABLE_MESSAGE,
    reason: 'outage',
  },
  {
    when: (reply) => reply.status === 401 && saysWrongPassword(reply),
    say: WRONG_PASSWORD_MESSAGE,
    reason: 'refused',
  },
  { when: ({ status }) => status === 401, say: LOGIN_EXPIRED_MESSAGE, reason: 'expired' },
  {
    when: ({ status }) => status === 403,
    say: ({ text }) =>
      /登录设备|设备数量|上限/.test(text)
        ? safeUserMessage(withFullStop(text), '账号登录设备已达上限，请联系管理员')
        : REFUSED_MESSAGE,
    reason: 'refused',
  },
  { when: ({ status }) => status === 404, say: '接口暂不可用，请联系管理员', reason: 'refused' },
  {
    when: ({ status, body, lowerBody }) =>
      status === 408 || status === 504 || /timeout|time-out/.test(lowerBody) || body.includes('超时'),
    say: GENERATION_TIMEOUT_MESSAGE,
    reason: 'timeout',
  },
  { when: ({ status }) => status === 502, say: GENERATION_UNAVAILABLE_MESSAGE, reason: 'outage' },
  {
    when: ({ status, body, lowerBody }) =>
      status === 429 || /too frequent|too many|\brate[\s_-]?limit/.test(lowerBody) || body.includes('频繁'),
    say: '发送太频繁',
    reason: 'busy',
  },
  {
    when: ({ status, lowerBody }) => status === 422 || lowerBody.includes('validation'),
    say: ({ text }) => invalidFieldMessage(text),
    reason: 'refused',
  },
  {
    when: ({ text }) => UPSTREAM_WORDS.test(text) || /上游|模型/.test(text),
    say: GENERATION_UNAVAILABLE_MESSAGE,
    reason: 'outage',
  },
  { when: ({ text }) => OUTPUT_COUNT_WORDS.test(text), say: OUTPUT_COUNT_MESSAGE, reason: 'refused' },
  {
    when: ({ text }) => /business[_\s-]?mode|workspace|model|工作区/i.test(text),
    say: TASK_FIELDS_MESSAGE,
    reason: 'refused',
  },
  {
    when: ({ text }) => /quota|balance|point|charged|额度|余额|扣点/i.test(text),
    say: POINTS_MISSING_MESSAGE,
    reason: 'points',
  },
  { when: ({ text }) => /permission|forbidden|权限/i.test(text), say: REFUSED_MESSAGE, reason: 'refused' },
  {
    when: ({ body }) => LOGIN_EXPIRED_WORDS.test(body),
    say: LOGIN_EXPIRED_MESSAGE,
    reason: 'expired',
  },
  { when: saysWrongPassword, say: WRONG_PASSWORD_MESSAGE, reason: 'refused' },
  {
    when: ({ lowerBody }) => /upload|上传/.test(lowerBody),
    say: '素材上传失败，请稍后重试',
    reason: 'other',
  },
  { when: ({ body }) => body.includes('短信服务'), say: '短信服务暂不可用，请稍后重试', reason: 'outage' },
  { when: ({ status }) => status === 503, say: SERVICE_UNAVAILABLE_MESSAGE, reason: 'outage' },
  {
    when: ({ text, lowerBody }) => VERIFICATION_WORDS.test(text) && /expired|过期/.test(lowerBody),
    say: '验证码已过期',
    reason: 'refused',
  },
  {
    when: ({ text, lowerBody }) =>
      VERIFICATION_WORDS.test(text) && /invalid|wrong|incorrect|错误|不正确/.test(lowerBody),
    say: '验证码错误',
    reason: 'refused',
  },
  {
    when: ({ detail }) => PLAIN_SENTENCE.test(detail) && !/upstream|provider|grok|model/i.test(detail),
    say: ({ detail }) => safeUserMessage(withFullStop(detail)),
    reason: 'refused',
  },
];

function invalidFieldMessage(text: string): string {
  if (OUTPUT_COUNT_WORDS.test(text)) return OUTPUT_COUNT_MESSAGE;
  if (/workspace|business[_\s-]?mode|model|param|参数|字段/i.test(text)) return TASK_FIELDS_MESSAGE;
  if (/url|素材|图片|地址/i.test(text)) return '素材地址未通过服务端校验，请稍后重试';
  return '提交参数不完整，请检查后重试';
}

const codesIn = (payload: unknown): string[] => {
  const reply = asPlainObject(payload);
  return ERROR_CODE_FIELDS.flatMap((field) => (typeof reply[field] === 'string' ? [reply[field]] : []));
};

/** One sentence for the user, from the status (0 without an answer) and the reply of a failed call. */
export function wordHttpError(status: number, payload: unknown): Wording {
  const detail = errorDetailText(payload);
  const body = detail ? [detail, ...codesIn(payload)].join('\n') : replyTexts(payload);
  const reply = { status, payload, body, lowerBody: body.toLowerCase(), detail, text: detail || body };
  const rule = WORDING_RULES.find(({ when }) => when(reply));
  if (!rule) return { text: GENERIC_FAILURE_MESSAGE, reason: status >= 500 ? 'outage' : 'other' };
  return { text: typeof rule.say === 'string' ? rule.say : rule.say(reply), reason: rule.reason };
}

export const describeHttpError = (status: number, payload: unknown): string =>
  wordHttpError(status, payload).text;

/** At least three Latin letters in a row, outside of addresses, are taken for English or code. */
export const isPlainText = (text: string): boolean =>
  text.trim() !== '' && !/[a-z]{3}/i.test(text.replace(/https?:\/\/\S*/gi, ''));

/** The variant for copywriting calls, whose refusals are mostly about the main or sub-account's points. */
export function describeCopywritingError(status: number, payload: unknown): string {
  const detail = errorDetailText(payload);
  const text = detail || replyTexts(payload);
  const lowerText = text.toLowerCase();
  const sayOr = (fallback: string) => safeUserMessage(withFullStop(text), fallback);
  if ([404, 405, 501].includes(status)) return '文案接口暂未上线，请联系管理员';
  if (status === 401 || lowerText.includes('unauthorized') || text.includes('登录'))
    return LOGIN_EXPIRED_MESSAGE;
  if (lowerText.includes('insufficient balance') && !text.includes('主账号余额不足'))
    return '主账号余额不足，请充值后再试';
  if (text.includes('余额不足')) return sayOr('主账号余额不足，请充值后再试');
  if (/子账号|额度|配额|quota|limit/.test(lowerText)) return sayOr(SUBACCOUNT_LIMIT.text);
  return isPlainText(detail) ? sayOr('文案生成失败，请稍后重试') : describeHttpError(status, payload);
}
