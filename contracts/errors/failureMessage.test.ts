/*
 * Checks the text and reason that `failureMessage` gives for whatever was thrown. A `WordedError`
 * keeps its own wording, while other errors are matched against patterns and end in the generic
 * sentence if they say nothing readable to users.
 */
import { expect, test } from 'vitest';
import { ApiRequestError } from './ApiRequestError';
import { UserRefusal } from './customerMessage';
import { failureMessage } from './failureMessage';
import type { MessageReason } from './Message';
import { parseJsonBody, transportError } from './transportError';

/** What a gateway's own page becomes. */
function gatewayPage(status: number): unknown {
  // The parser is expected to throw here; returning the error lets a table row hold it as a value.
  try {
    return parseJsonBody('<html>…</html>', status);
  } catch (error) {
    return error;
  }
}

// ENOSPC is worded twice: its code becomes a sentence with 磁盘空间不足, which a file rule then matches
// and replaces. EBUSY matches no rule, and gets `storage` because its text was changed. The
// `UserRefusal` row holds 超时 and 恢复, yet stays as written.
test.each<[unknown, string, MessageReason]>([
  [new ApiRequestError(503, {}), '当前服务暂不可用，请稍后重试', 'outage'],
  [gatewayPage(503), '当前服务暂不可用，请稍后重试', 'outage'],
  [gatewayPage(502), '生成服务暂时不可用，请稍后重试', 'outage'],
  [new ApiRequestError(429, {}), '发送太频繁', 'busy'],
  [transportError('network_error'), '服务器连接失败，请稍后重试', 'offline'],
  [new TypeError('Failed to fetch'), '网络连接失败，请检查网络后重试', 'offline'],
  [transportError('request_timeout'), '请求响应超时，请稍后重试', 'timeout'],
  [new ApiRequestError(402, { detail: '余额不足，无法使用该模型' }), '额度不足或扣点校验未通过', 'points'],
  [new ApiRequestError(400, { detail: '密码至少 8 位' }), '密码至少 8 位。', 'refused'],
  [
    new ApiRequestError(400, { detail: 'The generated name is taken' }),
    'The generated name is taken。',
    'refused',
  ],
  [new ApiRequestError(401, { detail: '未登录' }), '登录状态已失效，请重新登录后重试', 'expired'],
  [new ApiRequestError(401, { detail: 'device kicked' }), '账号已在其他设备登录，本设备已下线', 'expired'],
  [new Error('ENOSPC: no space left on device, write'), '磁盘空间不足，请清理空间或重新选择目录', 'storage'],
  [
    new Error("EBUSY: resource busy, rename 'C:\\a'"),
    '文件无法读写，请关闭正在使用它的程序，或换一个目录',
    'storage',
  ],
  [new Error('本地保存模块不可用，请重启软件后重试'), '本地保存模块不可用，请重启软件后重试', 'other'],
  [new UserRefusal('请保留原请求恢复记录，当前模型超时'), '请保留原请求恢复记录，当前模型超时', 'refused'],
  [new TypeError('Cannot read properties of null'), '操作失败，请稍后重试', 'other'],
  [undefined, '操作失败，请稍后重试', 'other'],
])('%s: %s', (error, text, reason) => {
  // Compares `text` and `reason` only; the tone isn't checked.
  expect(failureMessage(error)).toMatchObject({ text, reason });
});
