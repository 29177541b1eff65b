import { beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { transportError } from '../../../contracts/errors/transportError';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { memoryStorage, openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, currentAccountScope } from '../../base/accountScope';
import { aPendingRequest, aPosterBody, POSTER } from '../testing/aPendingRequest';
import { aLookup, aReceipt, aResult, imageCalls } from '../testing/imageCalls';
import { createImageRequestCoordinator } from './createImageRequestCoordinator';
import type { ImageRequestContext } from './ImageRequestContext';
import { ImageRequestList } from './ImageRequestList';
import type { PendingImageRequest } from './PendingImageRequest';
import { recoverImageRequest } from './recoverImageRequest';
import { notePriceShown } from './shownPrices';

const ID = 'poster-1';
const SENT = { generationSubmissionState: 'unknown' } as const;
const ACCEPTED = { ...SENT, taskId: `v2_${ID}`, generationQueryPath: aReceipt(ID).query_path };
let api: ReturnType<typeof imageCalls>;
let storage: ReturnType<typeof memoryStorage>;
let revision: number;

function openContext() {
  const scope = currentAccountScope();
  const list = new ImageRequestList({
    businessMode: 'domestic',
    workflow: POSTER,
    scope,
    isOpen: () => true,
  });
  const report: ImageRequestContext['report'] = (state, task, message) => ({ state, task, message });
  const context = { api, list, report };
  const isDraftCurrent = (asked: number) => asked === revision;
  const readCapabilities = () => api.getGenerationV2Capabilities();
  return {
    context,
    list,
    ...createImageRequestCoordinator({ ...context, isDraftCurrent, readCapabilities }),
  };
}

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  vi.stubGlobal('orvanta', {});
  storage = memoryStorage();
  openTestPage(storage);
  beginAccountScope({ actor_user_id: 1 });
  api = imageCalls(capabilities);
  revision = 0;
});

test('prices are added exactly; what has no price is not sent', async () => {
  const { quote, list } = openContext();
  const two = ['a', 'b'].map((id) => aPendingRequest({ id, generationBatchId: 'batch' }));
  await expect(quote([aPendingRequest(), aPendingRequest()], 0)).rejects.toThrow('生成请求为空或重复');
  expect(list.read()).toEqual([]);
  api.quoteGenerationV2.mockResolvedValueOnce({ estimated_points: 12.345 } as never);
  await expect(quote([aPendingRequest()], 0)).rejects.toThrow('生成金额格式无效');
  api.quoteGenerationV2
    .mockResolvedValueOnce({ estimated_points: 3.5 } as never)
    .mockResolvedValueOnce({ estimated_points: '2' } as never);
  expect(await quote(two, 0)).toMatchObject({ totalPoints: '5.50' });
  expect(list.read()).toMatchObject([{ status: '准备生成' }, { status: '准备提交' }, { status: '准备提交' }]);
});

test('a price that has risen since it was shown beside the button is refused once, whatever the button shows', async () => {
  const { quote, list } = openContext();
  const two = ['a', 'b'].map((id) => aPendingRequest({ id }));
  const ask = (points: number, entries = list.read()) => {
    api.quoteGenerationV2.mockResolvedValue({ estimated_points: points } as never);
    return quote(entries, 0);
  };
  notePriceShown(aPosterBody('price'), '1');
  expect(await ask(1, two)).toMatchObject({ totalPoints: '2.00' });
  await expect(ask(3)).rejects.toThrow('服务端价格已更新');
  expect(list.read()).toMatchObject(two.map(() => ({ status: '报价变化' })));
  notePriceShown(aPosterBody('price'), '1');
  expect(await ask(3)).toMatchObject({ totalPoints: '6.00' });
  notePriceShown(aPosterBody('price'), '3');
  notePriceShown(aPosterBody('price'), '1');
  await expect(ask(3)).rejects.toThrow('服务端价格已更新');
});

test('a review is sent once, as it was priced, and only for the form that it was made for', async () => {
  const { quote, confirm, list } = openContext();
  const stale = await quote([aPendingRequest()], 0);
  revision = 1;
  await expect(confirm(stale.reviewKey)).rejects.toThrow('生成参数已变化');
  const changed = await quote([aPendingRequest()], 1);
  list.update(ID, { outputDir: '/other' });
  await expect(confirm(changed.reviewKey)).rejects.toThrow('原请求记录已变化');
  const { reviewKey } = await quote(list.read(), 1);
  const events = await confirm(reviewKey);
  expect(events).toMatchObject([{ state: 'accepted', task: { taskId: `v2_${ID}`, status: '生成中' } }]);
  await expect(confirm(reviewKey)).rejects.toThrow('生成准备已失效');
  await expect(quote(list.read(), 1)).rejects.toThrow('不能重复提交同一批次');
  expect(api.submitGenerationV2).toHaveBeenCalledOnce();
});

test('confirmed twice, here or on another page, a request leaves once', async () => {
  const [here, there] = [openContext(), openContext()];
  const { reviewKey } = await here.quote([aPendingRequest()], 0);
  let offer = (_capabilities: unknown) => {};
  api.getGenerationV2Capabilities.mockReturnValueOnce(new Promise((resolve) => (offer = resolve)) as never);
  const late = here.confirm(reviewKey);
  await expect(here.confirm(reviewKey)).rejects.toThrow('请勿重复提交');
  const other = await there.quote(there.list.read(), 0);
  expect(await there.confirm(other.reviewKey)).toMatchObject([{ state: 'accepted' }]);
  offer(capabilities);
  expect(await late).toMatchObject([{ state: 'awaiting_confirmation' }]);
});

test('nothing leaves when it could not be marked as sent', async () => {
  const { quote, confirm, list } = openContext();
  const { reviewKey } = await quote([aPendingRequest()], 0);
  const left = vi.fn();
  api.submitGenerationV2.mockImplementationOnce(async (body, beforeSend) => {
    const setItem = vi.spyOn(storage, 'setItem').mockImplementation(() => {
      throw new Error('QuotaExceededError');
    });
    try {
      beforeSend?.(body as never);
    } finally {
      setItem.mockRestore();
    }
    left();
    return aReceipt(ID) as never;
  });
  expect(await confirm(reviewKey)).toMatchObject([{ state: 'awaiting_confirmation' }]);
  expect(left).not.toHaveBeenCalled();
  expect(list.read()).toMatchObject([{ status: '准备失败', generationSubmissionState: 'unconfirmed' }]);
});

const refusal = (status: number, payload: unknown = {}) => new ApiRequestError(status, payload, '');

test.each<[string, unknown, string, Partial<PendingImageRequest>]>([
  [
    'no answer',
    transportError('network_error'),
    'unknown',
    { message: '提交连接中断，正在查询原请求；不会重复生成' },
  ],
  [
    'an answer that comes too late',
    'never',
    'unknown',
    { message: '提交响应超时，正在查询原请求；不会重复生成' },
  ],
  [
    'a broken answer',
    refusal(200, { code: 'invalid_json' }),
    'unknown',
    { message: '服务端回执格式异常（200），正在查询原请求；不会重复生成' },
  ],
  [
    'a refusal',
    refusal(422),
    'unknown',
    { message: '服务端拒绝请求（422），系统将查询原请求；不会重复生成' },
  ],
  [
    'a service in trouble',
    refusal(502),
    'unknown',
    { message: '生成服务暂时异常（502），正在查询原请求；不会重复生成' },
  ],
  [
    'an unverified protocol',
    refusal(409, { error_code: 'TASK_PROTOCOL_UNVERIFIED' }),
    'query_paused',
    { details: { generationProtocolError: 'TASK_PROTOCOL_UNVERIFIED' } },
  ],
  [
    'a computer without a connection',
    new ApiRequestError(400, { code: 'not-connected', detail: '网络未连接' }, '网络未连接'),
    'awaiting_confirmation',
    { generationSubmissionState: 'quote_changed', status: '待确认报价', message: '网络未连接' },
  ],
  [
    'another price',
    refusal(409, { error_code: 'QUOTE_CHANGED' }),
    'quote_changed',
    { generationSubmissionState: 'quote_changed', status: '报价变化' },
  ],
])('a submission ended by %s', async (_, failure, state, changes) => {
  const { quote, confirm, list } = openContext();
  const { reviewKey } = await quote([aPendingRequest()], 0);
  api.submitGenerationV2.mockImplementationOnce(async (body, beforeSend) => {
    beforeSend?.(body as never);
    if (failure === 'never') await new Promise(() => {});
    throw failure;
  });
  const events = confirm(reviewKey);
  await vi.advanceTimersByTimeAsync(180_000);
  expect(await events).toMatchObject([{ state }]);
  expect(list.read()).toMatchObject([{ ...SENT, status: '等待恢复', ...changes }]);
  if (changes.generationSubmissionState)
    expect(await quote(list.read(), 0)).toMatchObject({ totalPoints: '1.00' });
  else await expect(quote(list.read(), 0)).rejects.toThrow('不能重复提交同一批次');
});

test.each<[string, unknown, string, Partial<PendingImageRequest> | null]>([
  [
    'an accepted request',
    aLookup(ID, 'accepted', { task_id: `v2_${ID}`, query_path: aReceipt(ID).query_path }),
    'accepted',
    { ...ACCEPTED, status: '生成中' },
  ],
  [
    'a task of the older kind',
    aLookup(ID, 'accepted', { task_id: 'image_1', query_path: '/client/generation/tasks/image_1' }),
    'unknown',
    SENT,
  ],
  ['a request being accepted', aLookup(ID, 'accepting'), 'unknown', SENT],
  ['no request', aLookup(ID, 'not_found'), 'unknown', SENT],
  ['a refused request', aLookup(ID, 'rejected'), 'rejected', null],
  ['a refused request with a task', aLookup(ID, 'rejected', { task_id: 'v2_1' }), 'unknown', SENT],
  ['another request', aLookup('other', 'rejected'), 'unknown', SENT],
  ['a request that may be sent again', aLookup(ID, 'rejected', { can_resubmit: true }), 'unknown', SENT],
  ['nothing', undefined, 'unknown', SENT],
])('looked up, the service knows %s', async (_, reply, state, stored) => {
  const { context, list } = openContext();
  list.write([aPendingRequest(SENT)]);
  api.lookupGenerationV2Request.mockResolvedValueOnce(reply);
  expect(await recoverImageRequest(context, ID)).toMatchObject({ state });
  expect(list.read()).toMatchObject(stored ? [stored] : []);
});

test('a request that the service has refused ends with the reason', async () => {
  const { quote, confirm, context } = openContext();
  const { reviewKey } = await quote([aPendingRequest()], 0);
  api.submitGenerationV2.mockImplementationOnce(async (body, beforeSend) => {
    beforeSend?.(body as never);
    throw new ApiRequestError(402, {}, '主账号余额不足');
  });
  await confirm(reviewKey);
  api.lookupGenerationV2Request.mockResolvedValueOnce(aLookup(ID, 'rejected'));
  expect(await recoverImageRequest(context, ID)).toMatchObject({
    message: '主账号余额不足。服务端确认请求未受理、未扣点；可重新发起任务',
  });
});

test.each([
  ['refused', refusal(401, { detail: '登录状态已失效' }), 'rejected'],
  ['refused by a gateway', refusal(401), 'unknown'],
  ['lost', transportError('network_error'), 'unknown'],
])(
  'a request that was %s after the end of its login is looked up at the next one',
  async (_, answer, state) => {
    const { quote, confirm } = openContext();
    const { reviewKey } = await quote([aPendingRequest()], 0);
    api.submitGenerationV2.mockImplementationOnce(async (body, beforeSend) => {
      beforeSend?.(body as never);
      beginAccountScope({ actor_user_id: 2 });
      throw answer;
    });
    await expect(confirm(reviewKey)).rejects.toThrow('账号已切换');
    expect(openContext().list.read()).toEqual([]);
    beginAccountScope({ actor_user_id: 1 });
    expect(await recoverImageRequest(openContext().context, ID)).toMatchObject({ state });
  },
);

test('a request that may still be in flight is not reported missing', async () => {
  const { context, list } = openContext();
  list.write([aPendingRequest()]);
  list.update(ID, SENT);
  const messages = [];
  for (const minutes of [2, 2]) {
    vi.advanceTimersByTime(minutes * 60_000);
    messages.push((await recoverImageRequest(context, ID)).message);
  }
  expect(messages).toEqual([
    '原请求仍在受理中，稍后自动查询；不会重复提交',
    '服务端没有收到原请求，未扣点；可以重新生成',
  ]);
});

const partly = (fields: object) => {
  const { data, ...result } = aResult(ID);
  return { ...result, data: { ...data, ...fields } };
};

test.each<[string, unknown, string, Partial<PendingImageRequest>]>([
  ['running', aReceipt(ID), 'accepted', { status: '生成中', progress: 55 }],
  ['under review', aReceipt(ID, { status: 'needs_review' }), 'query_paused', { status: '等待恢复' }],
  [
    'finished after a review',
    { ...aResult(ID), error_code: 'SUBMIT_OUTCOME_UNKNOWN' },
    'result_ready',
    { status: '待保存结果' },
  ],
  ['finished', aResult(ID), 'result_ready', { status: '待保存结果', progress: 100, chargedPoints: '1' }],
  [
    'finished without an address',
    partly({ result_urls: [], outputs: [{ index: 0, status: 'completed' }] }),
    'query_paused',
    { status: '等待恢复', message: '结果正在同步' },
  ],
  [
    'finished with an output too many',
    partly({ outputs: [0, 0].map((index) => ({ index, status: 'failed' })) }),
    'query_paused',
    { status: '等待恢复' },
  ],
  [
    'failed',
    aReceipt(ID, { status: 'failed', terminal: true, data: { status: 3 }, error_code: 'TIMEOUT_REFUNDED' }),
    'terminal_failed',
    { status: '生成失败', message: '生成超时，服务端已完成退点结算' },
  ],
  ['that of another request', aReceipt('other'), 'query_paused', { status: '提交中' }],
  ['not to be had', refusal(503), 'query_paused', { status: '提交中' }],
])('the task is %s', async (_, reply, state, stored) => {
  const { context, list } = openContext();
  list.write([aPendingRequest({ ...ACCEPTED, status: '提交中' })]);
  api.queryTask.mockImplementationOnce(async () => {
    if (reply instanceof Error) throw reply;
    return reply;
  });
  expect(await recoverImageRequest(context, ID)).toMatchObject({ state });
  expect(list.read()).toMatchObject([{ ...ACCEPTED, ...stored }]);
});

test('an end is final, and only the addresses of its results can be renewed', async () => {
  const { context, list } = openContext();
  list.write([aPendingRequest(ACCEPTED)]);
  api.queryTask.mockResolvedValueOnce(aResult(ID));
  await recoverImageRequest(context, ID);
  await recoverImageRequest(context, ID);
  expect(api.queryTask).toHaveBeenCalledOnce();

  list.update(ID, { status: '保存失败', message: '保存下载失败' });
  api.queryTask.mockResolvedValueOnce(
    aReceipt(ID, { status: 'failed', terminal: true, data: { status: 3 } }),
  );
  expect(await recoverImageRequest(context, ID)).toMatchObject({ state: 'result_ready' });
  api.queryTask.mockResolvedValueOnce(aResult(ID, 'https://r.test/new.png'));
  expect(await recoverImageRequest(context, ID)).toMatchObject({
    state: 'result_ready',
    task: {
      message: '保存下载失败',
      generationTerminalReceipt: { data: { result_urls: ['https://r.test/new.png'] } },
    },
  });
});

test('a reply that can not be stored is reported with its task id, and found again', async () => {
  const { context, list } = openContext();
  list.write([aPendingRequest(ACCEPTED)]);
  const setItem = vi.spyOn(storage, 'setItem').mockImplementation(() => {
    throw new Error('QuotaExceededError');
  });
  const event = await recoverImageRequest(context, ID);
  expect(event).toMatchObject({ state: 'storage_blocked', message: expect.stringContaining(`v2_${ID}`) });
  setItem.mockRestore();
  expect(await recoverImageRequest(context, ID)).toMatchObject({ state: 'accepted' });
});
