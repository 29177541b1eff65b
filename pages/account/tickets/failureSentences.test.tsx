/*
 * Checks that one failure gives the same sentence in three places: the status line under a button,
 * the task card and the ticket to support. Each row's error goes through `failureMessage` once;
 * the result is rendered, recorded on a stored task, and that task is then drawn as a card and
 * composed into a ticket. Page, browser stub and account scope are set up anew before each case,
 * since the task store and the diagnostic log are used for real.
 */
import type { ReactNode } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { parseJsonBody, transportError } from '../../../contracts/errors/transportError';
import type { ApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { TaskCard } from '../../tasks/cards/TaskCard';
import {
  patchGenerationTask,
  storedTask,
  upsertGenerationTask,
} from '../../tasks/records/generationTaskStore';
import { asRecorded } from '../../tasks/records/recordMessage';
import { aTask } from '../../tasks/testing/aTask';
import { RechargeContext } from '../../ui/RechargeLink';
import { StatusLine } from '../../ui/StatusLine';
import type { MessageReason } from '../../ui/Tone';
import { composeFailedTaskTicket } from './composeTicket';

beforeEach(() => {
  openTestPage();
  // The ticket's diagnostic log prints `navigator.userAgent`, so a value has to exist.
  vi.stubGlobal('navigator', { userAgent: 'Chrome/149.0.0.0' });
  beginAccountScope({ actor_user_id: 1 });
});

/** What a gateway's own page becomes. */
function gatewayPage(status: number): unknown {
  // The HTML body is meant to make `parseJsonBody` throw, and the thrown error is the value under
  // test. If it returned instead, that result would go into the row and the expected sentence
  // would tell.
  try {
    return parseJsonBody('<html>…</html>', status);
  } catch (error) {
    return error;
  }
}

/**
 * Leaves just the words of the markup. The context supplies the label '去充值', so a recharge link
 * shows up in the text and can be checked. React writes quotes and ampersands as entities, so a
 * sentence with one of them would not compare equal here.
 */
const textOf = (node: ReactNode): string =>
  renderToStaticMarkup(
    <RechargeContext value={{ label: '去充值', open() {} }}>{node}</RechargeContext>,
  ).replace(/<[^>]*>/g, '');

// A row holds its name, the error, the sentence and the reason. The errors come in several forms,
// one of them a plain string. Two rows with 402 show the difference that matters: '余额不足，无法使用该模型'
// is replaced by the general sentence, while '子账号额度不足' is kept, even against the sentence that the
// caller supplied as third argument.
test.each<[string, unknown, string, MessageReason]>([
  ['an outage', new ApiRequestError(503, {}), '当前服务暂不可用，请稍后重试', 'outage'],
  ['an outage, told by a gateway', gatewayPage(503), '当前服务暂不可用，请稍后重试', 'outage'],
  ['a gateway that reaches nobody', gatewayPage(502), '生成服务暂时不可用，请稍后重试', 'outage'],
  ['a gateway that gave up', gatewayPage(504), '生成服务响应超时，请稍后重试', 'timeout'],
  ['an error of the service', new ApiRequestError(500, {}), '操作失败，请稍后重试', 'outage'],
  ['too many requests', new ApiRequestError(429, {}), '发送太频繁', 'busy'],
  ['a lost connection', transportError('network_error'), '服务器连接失败，请稍后重试', 'offline'],
  [
    'a lost connection of the page',
    new TypeError('Failed to fetch'),
    '网络连接失败，请检查网络后重试',
    'offline',
  ],
  ['no answer in time', transportError('request_timeout'), '请求响应超时，请稍后重试', 'timeout'],
  [
    'a full disk',
    new Error('ENOSPC: no space left on device'),
    '磁盘空间不足，请清理空间或重新选择目录',
    'storage',
  ],
  [
    'an open file',
    new Error("EBUSY: locked, open 'C:\\a'"),
    '文件无法读写，请关闭正在使用它的程序，或换一个目录',
    'storage',
  ],
  [
    'an ended login',
    new ApiRequestError(401, { detail: '未登录' }),
    '登录状态已失效，请重新登录后重试',
    'expired',
  ],
  [
    'another device',
    new ApiRequestError(401, { detail: 'device kicked' }),
    '账号已在其他设备登录，本设备已下线',
    'expired',
  ],
  [
    'missing points',
    new ApiRequestError(402, { detail: '余额不足，无法使用该模型' }),
    '额度不足或扣点校验未通过',
    'points',
  ],
  [
    'missing points, told with 200',
    new ApiRequestError(200, { allowed: false, reason: '余额不足' }),
    '额度不足或扣点校验未通过',
    'points',
  ],
  [
    "a sub-account's limit, where the caller has a sentence for missing points",
    new ApiRequestError(402, { detail: '子账号额度不足' }, '主账号余额不足，请充值后再试'),
    '子账号额度不足',
    'points',
  ],
  ["a sub-account's limit, told with a price", '子账号额度不足', '子账号额度不足', 'points'],
  [
    'a refusal of the service',
    new ApiRequestError(400, { detail: '密码至少 8 位' }),
    '密码至少 8 位。',
    'refused',
  ],
  [
    'a refusal with a suspicious word',
    new ApiRequestError(400, { detail: '名称 generated 已存在' }),
    '名称 generated 已存在。',
    'refused',
  ],
  ['a refusal of the host', new Error('「IMG_01.heic」格式不支持'), '「IMG_01.heic」格式不支持', 'other'],
  [
    'a refusal of our own',
    new UserRefusal('请求恢复记录无法保存，请检查本地存储'),
    '请求恢复记录无法保存，请检查本地存储',
    'refused',
  ],
  ['a fault of the client', new TypeError('Cannot read properties of null'), '操作失败，请稍后重试', 'other'],
])('%s reads the same under a button, on a card and in a ticket', async (_, error, text, reason) => {
  const said = failureMessage(error);
  expect(said).toMatchObject({ text, reason });
  // Only a lack of points adds the recharge link, directly after the sentence.
  expect(textOf(<StatusLine message={said} />)).toBe(reason === 'points' ? `${text}去充值` : text);

  // The id comes from one `aTask()` and the stored record from another, so the default id has to
  // be the same in both. Otherwise the patch would miss the record.
  const { id } = aTask();
  upsertGenerationTask(aTask({ status: '提交中', message: '正在提交' }));
  patchGenerationTask(id, { status: '提交失败', ...asRecorded(said) });
  const task = storedTask(id) ?? aTask();
  // The least that the card needs besides the task: no pictures, and neither regenerating nor
  // replaying on offer.
  const place = { canRegenerate: false, isReplayable: false, images: [] };
  const card = textOf(<TaskCard {...place} task={task} calls={{ current: {} }} />);
  // The card may leave out the closing full stop: for '密码至少 8 位。' it is enough to find '密码至少 8 位'.
  expect(card).toContain(text.replace(/。$/, ''));
  expect(card.includes('去充值')).toBe(reason === 'points');

  // The empty client works only while `aTask` has no `taskId`. With one, `queryTask` would be
  // called on an object that lacks it, and that throws before the `.catch` is attached. Of the
  // session, the log reads just the role.
  const ticket = await composeFailedTaskTicket({} as ApiClient, { access_token: 't' } as never, task);
  // The newline shows that the sentence ends its line, so neither the recharge label nor anything
  // else follows it in the ticket.
  expect(ticket.content).toContain(`错误原因：${text}\n`);
});
