import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { customerMessage, errorText } from '../../../contracts/errors/customerMessage';
import { ecommerceSetErrorText } from '../../../contracts/errors/ecommerceSetErrorText';
import { replyErrorMessage } from './setReplies';

export type SetRequestKind = 'analysis' | 'generation';

const RETRYABLE_STATUSES: readonly unknown[] = [0, 408, 429, 502, 503, 504];
const NETWORK_WORDS =
  /failed to fetch|network ?error|load failed|econnreset|econnrefused|etimedout|socket hang up|网络中断|网络异常/i;

/** A retryable failure keeps the request and queries it again. It never leads to a second submission. */
export const isRetryableSetFailure = (error: unknown): boolean =>
  RETRYABLE_STATUSES.includes(apiErrorStatus(error)) || NETWORK_WORDS.test(errorText(error));

interface Rule {
  statuses: readonly unknown[];
  /** Tested against the short wording, which has already reduced foreign and technical texts to a few phrases. */
  words: RegExp;
  text: string;
  kind?: SetRequestKind;
}

const RULES: readonly Rule[] = [
  { statuses: [402], words: /积分不足/, text: '积分不足，请充值或续费后重试。' },
  { statuses: [401, 403], words: /权限不足/, text: '权限不足，当前账号暂不能使用该功能。' },
  { statuses: [408, 504], words: /超时/, text: '服务响应超时，任务可能仍在后台处理中，请到任务记录查看。' },
  { statuses: [0], words: /网络异常/, text: '网络故障，任务可能仍在后台处理中，客户端不会重复提交。' },
  {
    statuses: [502],
    words: /模型|analysis|分析异常|分析失败/i,
    text: '模型分析异常，可稍后重试分析，或填完逐图提示词直接生成。',
    kind: 'analysis',
  },
  { statuses: [502, 503], words: /^服务暂时不可用，请稍后重试。$/, text: '服务暂时不可用，请稍后重试。' },
];

/** The user's text for a thrown error or a failed reply. */
export function setErrorText(error: unknown, kind: SetRequestKind): string {
  const status = apiErrorStatus(error);
  const short = ecommerceSetErrorText(
    error instanceof Error ? error.message : replyErrorMessage(error, customerMessage(error)),
  );
  const rule = RULES.find(
    (rule) => (rule.kind ?? kind) === kind && (rule.statuses.includes(status) || rule.words.test(short)),
  );
  return rule?.text ?? short.replace(/(?:请稍后重试[。.]?\s*){2,}/g, '请稍后重试。').trim();
}
