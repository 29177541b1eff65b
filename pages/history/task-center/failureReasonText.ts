import { normalizeTaskKey, readableCode } from '../../../contracts/values/normalizeTaskKey';
import { labelTable } from './taskVocabulary';

const INPUT_REFUSED = '提交内容未通过安全审核，请调整素材或描述后重试';
const CONTENT_REFUSED = '内容安全审核未通过，请调整素材或描述后重试';
const NOT_OPEN = '该功能处理通道暂未开通，请联系客服处理';
const SYSTEM_ERROR = '系统处理异常，请稍后重试';
const TIMED_OUT = '处理超时，请稍后重试';
const IMAGE_FAILED = '图片生成失败，请稍后重试或调整素材';
const FAILED = '生成失败，请稍后重试';

/** Codes that a pattern below already words the same way are not repeated here. */
const TASK_FAILURE_REASONS = labelTable({
  output_moderation: '生成结果未通过内容安全审核，请调整素材或描述后重试',
  input_moderation: INPUT_REFUSED,
  prompt_moderation: INPUT_REFUSED,
  content_moderation: INPUT_REFUSED,
  content_filter: CONTENT_REFUSED,
  request_failed: '请求失败，请稍后重试',
  upstream_failed: '生成服务处理失败，请稍后重试',
  insufficient_points: '点数不足，请充值后重试',
  disabled: '该功能暂未开放',
  unsupported_platform: '暂不支持该平台链接',
  private_or_protected: '该链接可能需要登录或不可公开访问，暂无法处理',
  unauthorized: '登录已失效，请重新登录后再试',
});

/** The first match wins. */
const PATTERNS: readonly (readonly [RegExp, string])[] = [
  [/^(?:成功|已完成|success|succeeded|completed|done)$/i, '任务状态异常，请重新提交或联系客服'],
  [/(?:processor|feature|model)[_ -]?not[_ -]?configured|processor[_ -]?not[_ -]?ready/i, NOT_OPEN],
  [/moderation|safety|content_filter/i, CONTENT_REFUSED],
  [/system|server|internal/i, SYSTEM_ERROR],
  [/timeout|time_out|timed out/i, TIMED_OUT],
  [/request|network|fetch/i, '请求失败，请检查网络后重试'],
  [/generate.*image|image.*failed/is, IMAGE_FAILED],
  [/^(?!.*[\p{Script=Han}，。！？]).*(?:generate|generation|failed|error)/isu, FAILED],
];

/** A failure code or message of the service, in the user's words. */
export function failureReasonText(reason: string): string {
  const text = reason.trim();
  return (
    TASK_FAILURE_REASONS.get(normalizeTaskKey(text)) ??
    PATTERNS.find(([pattern]) => pattern.test(text))?.[1] ??
    readableCode(text)
  );
}
