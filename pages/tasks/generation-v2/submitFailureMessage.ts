import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { generationV2ErrorCode } from '../../../contracts/generation-v2/taskReceipts';
import { asPlainObject } from '../../../contracts/values/records';
import type { ImageRequestTexts } from './ImageRequestContext';

export const QUOTE_CHANGED = '服务端价格已更新，未提交；可用原图片和设置继续生成';

/** The message for a submission without a receipt. Only the first case is final. */
export function submitFailureMessage(error: unknown, texts?: ImageRequestTexts): string {
  const errorCode = generationV2ErrorCode(error);
  if (errorCode === 'QUOTE_CHANGED') return texts?.quoteChanged ?? QUOTE_CHANGED;
  if (errorCode === 'TASK_PROTOCOL_UNVERIFIED')
    return texts?.unverified ?? '任务回执暂不可用，系统将继续查询；不会重复生成';
  const { name, payload } = asPlainObject(error);
  const { code } = asPlainObject(payload);
  const status = apiErrorStatus(error) ?? 0;
  if (code === 'request_timeout' || name === 'TimeoutError') {
    return '提交响应超时，正在查询原请求；不会重复生成';
  }
  if (code === 'invalid_json') {
    return `服务端回执格式异常${status ? `（${status}）` : ''}，正在查询原请求；不会重复生成`;
  }
  if (status >= 500) return `生成服务暂时异常（${status}），正在查询原请求；不会重复生成`;
  if (status >= 400) return `服务端拒绝请求（${status}），系统将查询原请求；不会重复生成`;
  return '提交连接中断，正在查询原请求；不会重复生成';
}
