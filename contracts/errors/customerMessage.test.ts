/*
 * Pins the sentences that users read when something fails. Each table feeds raw error texts or
 * error values to one function and expects the exact wording, so rewording a message means
 * changing its row here.
 */
import { expect, test } from 'vitest';
import { ApiRequestError } from './ApiRequestError';
import { customerMessage, sanitizeTaskMessage } from './customerMessage';
import { ecommerceSetErrorText } from './ecommerceSetErrorText';
import { publicVideoFailureMessage } from './videoFailure';

// Covers system error codes, texts that are reworded, and sentences that pass unchanged.
// Unrecognised technical text and an empty string both end in the general sentence.
test.each([
  ['EACCES: 输出目录无法写入', '目录没有写入权限，请重新选择目录'],
  ['ENOSPC: no space left on device, write', '磁盘空间不足，请清理空间或重新选择目录'],
  [
    "EBUSY: resource busy or locked, rename 'C:\\a.csv'",
    '文件无法读写，请关闭正在使用它的程序，或换一个目录',
  ],
  ["UNKNOWN: unknown error, open 'D:\\a.png'", '文件无法读写，请关闭正在使用它的程序，或换一个目录'],
  ['磁盘空间不足: ENOSPC', '磁盘空间不足，请清理空间或重新选择目录'],
  ['生成服务暂时不可用，请稍后重试', '生成服务暂时不可用，请稍后重试'],
  ['接口暂不可用，请联系管理员', '该功能处理通道暂未开通，请联系客服处理'],
  ['Failed to fetch', '网络连接失败，请检查网络后重试'],
  ['未登录', '登录状态已失效，请重新登录后重试'],
  ['没有权限', '当前账号没有权限，请联系主账号或管理员'],
  ['等待超时', '生成服务响应超时，请稍后重试'],
  ['系统繁忙', '生成服务繁忙，请稍后重试'],
  ['提交被拒绝，请检查模型、素材或余额', '提交被拒绝，请检查模型、素材或余额'],
  ['当前服务暂不可用，请稍后重试', '当前服务暂不可用，请稍后重试'],
  ['密码至少 8 位', '密码至少 8 位'],
  ['Cannot read properties of null', '操作失败，请稍后重试'],
  ['', '操作失败，请稍后重试'],
])('%s: %s', (text, message) => {
  expect(customerMessage(text)).toBe(message);
});

// An address is replaced inside its sentence and the rest stays, while a text with a stack trace
// is replaced as a whole.
test.each([
  ['保存成功 https://a.test/x.png 已完成', '保存成功 [素材地址] 已完成'],
  ['任务待恢复，生成失败', '生成失败，请稍后重试'],
  ['请稍后手动查询', '正在恢复连接'],
  ['出错\n  at run (main.js:1)', '操作失败，请稍后重试'],
  ['生成中', '生成中'],
])('the status line "%s" is shown as "%s"', (text, shown) => {
  expect(sanitizeTaskMessage(text)).toBe(shown);
});

// The image set has its own wording: its fallback ends in a full stop, and a text it keeps is
// trimmed.
test.each([
  ['', '操作失败，请稍后重试。'],
  ['Network Error', '网络异常'],
  ['积分不足', '积分不足'],
  ['见 example.com 的说明', '服务暂时不可用，请稍后重试。'],
  [' 图片格式不支持 ', '图片格式不支持'],
  ['奇怪', '操作失败，请稍后重试。'],
])('the image set says for "%s": %s', (text, message) => {
  expect(ecommerceSetErrorText(text)).toBe(message);
});

// The caller's sentence for the 503 isn't shown, and a nested permission message wins over the
// `detail` beside it.
test.each<[unknown, string]>([
  [new ApiRequestError(503, {}, '服务暂停'), '视频生成通道暂时不可用，积分已返还，请稍后重试'],
  [
    { detail: '视频生成通道尚未配置', error: { message: '当前账号没有视频生成功能权限' } },
    '当前账号没有视频生成功能权限',
  ],
  [new Error('provider refused'), '视频生成失败，请稍后重试'],
  [{ message: '画面含有违规内容' }, '任务：画面含有违规内容'],
])('a failed video %j: %s', (error, message) => {
  // The prefix shows which messages came through this callback; only the last row expects it.
  const describeReply = (reply: unknown) => `任务：${(reply as { message: string }).message}`;
  expect(publicVideoFailureMessage(error, describeReply)).toBe(message);
});
