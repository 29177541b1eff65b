/*
 * Pins the exact sentence a user reads for a failed call, given its status and reply. The first
 * table runs `describeHttpError`, where the first matching rule wins, so many rows carry words or
 * a status that a later rule would also accept. The second table runs the copywriting variant,
 * which tests its own conditions first and hands over to `describeHttpError` when the reply has no
 * plain sentence.
 */
import { describe, expect, test } from 'vitest';
import { describeCopywritingError, describeHttpError } from './describeHttpError';

/**
 * Order decides many rows: 401 with "device kicked" reports the takeover because that rule stands
 * before the one for 401. In the row about a cat, `detail` is a list, so all texts of the reply
 * are searched except `input`; otherwise 首帧 and 需要 in the user's own prompt would ask for a first
 * frame.
 */
const cases: [number, unknown, string][] = [
  // Rules that take precedence over the status.
  [
    503,
    { code: 'LEGACY_UPSTREAM_OUTCOME_UNKNOWN', terminal: false },
    '提交结果尚未确认，正在查询原任务，请勿重复提交',
  ],
  [403, { error_code: 'ACCOUNT_PERMISSION_DENIED ' }, '当前账号没有权限，请联系管理员'],
  [400, { detail: { message: 'relay: upstream_failed' } }, '生成服务暂时不可用，请稍后重试'],
  [
    422,
    { detail: '请重新选择素材', error_code: 'UPLOAD_REUPLOAD_REQUIRED' },
    '服务端已没有这些素材，请在表单中重新选择后生成',
  ],
  [422, { detail: 'first_frame required' }, '当前视频模型需要 1 张首帧图，请上传参考图片后再生成。'],
  [500, { detail: 'feature not-configured' }, '该功能处理通道暂未开通，请联系客服处理'],
  [422, { detail: [{ loc: ['body', 'content'] }] }, '工单内容过长，请缩短描述或取消诊断日志后重试'],
  [
    422,
    { detail: [{ type: 'string_too_long', loc: ['body', 'prompt'], input: '首帧需要一只猫' }] },
    '填写的文字过长，请缩短后重试',
  ],
  [
    422,
    { detail: [{ type: 'string_too_long', loc: ['body', 'content'], input: '{"body":"x"}' }] },
    '工单内容过长，请缩短描述或取消诊断日志后重试',
  ],
  [401, { detail: 'device kicked' }, '账号已在其他设备登录，本设备已下线'],
  [502, { detail: '提示词正在审核' }, '提示词正在审核，请稍后重试'],
  [0, new TypeError('Failed to fetch'), '服务器连接失败，请稍后重试'],
  [400, { detail: '线路繁忙' }, '生成服务暂时不可用，请稍后重试'],
  // The status.
  [401, { detail: '密码错误' }, '账号或密码错误'],
  [401, {}, '登录状态已失效，请重新登录后重试'],
  [403, { detail: '登录设备数量已达上限' }, '登录设备数量已达上限。'],
  [403, { detail: '已达上限 https://a.test/x' }, '账号登录设备已达上限，请联系管理员'],
  [403, { detail: 'no' }, '请求被拒绝，请稍后重试'],
  [404, { detail: 'Not Found' }, '接口暂不可用，请联系管理员'],
  [504, {}, '生成服务响应超时，请稍后重试'],
  [502, '<html>Bad Gateway</html>', '生成服务暂时不可用，请稍后重试'],
  [429, {}, '发送太频繁'],
  [422, { detail: 'output_count must be 1' }, '输出张数未通过服务端校验，请联系管理员确认生成规则'],
  [422, { detail: '字段不对' }, '任务参数未通过服务端校验，请联系管理员确认接口规则'],
  [422, { detail: '图片不对' }, '素材地址未通过服务端校验，请稍后重试'],
  [422, {}, '提交参数不完整，请检查后重试'],
  [503, {}, '当前服务暂不可用，请稍后重试'],
  // The service's own words.
  [400, { detail: '余额不够' }, '额度不足或扣点校验未通过'],
  [400, { detail: '没有权限' }, '请求被拒绝，请稍后重试'],
  [200, { code: 1, message: '请先登录' }, '登录状态已失效，请重新登录后重试'],
  [400, { detail: '验证码已过期' }, '验证码已过期'],
  [400, { detail: 'captcha invalid' }, '验证码错误'],
  [400, { detail: '没有找到这条记录' }, '没有找到这条记录。'],
  [400, { detail: '见 https://a.test/x' }, '操作失败，请稍后重试'],
  [500, { detail: '内部错误' }, '操作失败，请稍后重试'],
  [400, null, '操作失败，请稍后重试'],
];

test.each(cases)('%s %j: %s', (status, reply, message) => {
  expect(describeHttpError(status, reply)).toBe(message);
});

describe('texts written by the service', () => {
  // "daily limit reached, trace_id=7" matches `limit`, but `trace_id=` makes it technical, so the
  // fallback is shown. An empty 502 reply has no plain sentence and ends in the general rules.
  test.each<[number, unknown, string]>([
    [405, {}, '文案接口暂未上线，请联系管理员'],
    [400, { detail: '请登录' }, '登录状态已失效，请重新登录后重试'],
    [400, { detail: '主账号余额不足' }, '主账号余额不足。'],
    [400, { detail: 'insufficient balance' }, '主账号余额不足，请充值后再试'],
    [400, { detail: 'daily limit reached, trace_id=7' }, '子账号额度不足'],
    [400, { detail: '请补充卖点！' }, '请补充卖点！。'],
    [502, {}, '生成服务暂时不可用，请稍后重试'],
  ])('%s %j: %s', (status, reply, message) => {
    expect(describeCopywritingError(status, reply)).toBe(message);
  });
});
