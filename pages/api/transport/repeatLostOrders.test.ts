import { afterEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { beginAccountScope } from '../../base/accountScope';
import { createApiClient } from '../ApiClient';
import { fakeService, SERVICE } from '../testing/fakeService';
import { openTestPage } from '../testing/openTestPage';
import { repeatLostOrders } from './repeatLostOrders';

afterEach(() => vi.unstubAllGlobals());

/** The text that the service has written; empty when it hasn't come. */
const textOf = (accessToken: string, order: PlainRecord): Promise<unknown> =>
  repeatLostOrders(order, async (sent) => {
    const reply = await createApiClient({ baseUrl: SERVICE, accessToken }).generateContentPackage(sent);
    const { body } = asPlainObject(reply);
    if (!body) throw new ApiRequestError(200, reply);
    return body;
  }).catch(() => '');

test('a text whose reply was lost is asked for under its id until the service has answered', async () => {
  const { sent } = fakeService({
    'POST /client/content/generate': [
      [0, {}],
      [504, {}],
      [504, { message: 'The upstream server is timing out' }],
      [500, { detail: '服务器内部错误' }],
      [400, { code: 'not-connected', detail: '网络未连接' }],
      [429, { detail: '请求过于频繁' }],
      [200, { code: 500, message: '系统繁忙，请稍后再试' }],
      [200, { success: false, code: 502, message: '系统繁忙，请稍后再试' }],
      [
        200,
        {
          success: false,
          message: '结果未知',
          error_code: 'LEGACY_UPSTREAM_OUTCOME_UNKNOWN',
          terminal: false,
        },
      ],
      [402, { detail: '余额不足' }],
      [200, { success: false, message: '余额不足' }],
      [200, { success: false, status: 'failed', task_id: 'content_1' }],
      [200, { body: '正文' }],
    ],
  });
  const texts = [];
  for (const client_request_id of 'abcdefghijklm')
    texts.push(await textOf('mine', { product_name: '杯子', client_request_id }));
  expect(texts).toEqual([...Array(12).fill(''), '正文']);
  expect(sent.map(({ body }) => body.client_request_id).join('')).toBe('aaaaaaaaaaklm');
});

test('a text whose reply was lost when the login ended is asked for under its id at the next sign-in', async () => {
  openTestPage();
  const { sent } = fakeService({
    'POST /client/content/generate': [
      [0, {}],
      [401, { detail: '登录状态已失效' }],
      [200, { body: '别人的正文' }],
      [200, { body: '正文' }],
    ],
  });
  const order = async (actor_user_id: number, client_request_id: string) => {
    beginAccountScope({ actor_user_id });
    await textOf(client_request_id, { product_name: '杯子', client_request_id });
  };
  await order(1, 'first');
  await order(1, 'second');
  await order(2, 'third');
  await order(1, 'fourth');
  expect(sent.map(({ body }) => body.client_request_id)).toEqual(['first', 'first', 'third', 'first']);
});
