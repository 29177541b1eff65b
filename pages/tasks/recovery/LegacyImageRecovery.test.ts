import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { transportError } from '../../../contracts/errors/transportError';
import type { PlainRecord } from '../../../contracts/values/records';
import { nowText } from '../../../contracts/values/stamps';
import type { ApiClient } from '../../api/ApiClient';
import type { OriginalRequestLookup } from '../../api/calls/lookupOriginalRequest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { saveCardResults } from '../cards/saveCardResults';
import { needsLegacyRecovery } from '../legacy/needsLegacyRecovery';
import type { GenerationTask } from '../records/GenerationTask';
import { loadGenerationTasks, upsertGenerationTask } from '../records/generationTaskStore';
import { lookupNote } from '../records/lostRequests';
import { acquireBatchPollTask, claimTaskSave } from '../records/taskClaims';
import { aTask } from '../testing/aTask';
import { fakeSaving } from '../testing/fakeSaving';
import { LegacyImageRecovery } from './LegacyImageRecovery';

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const NOW = Date.parse('2026-12-26T08:00:00Z');
const image = 'https://r.test/a';
const session = { access_token: 't', actor_user_id: 1 };

const request = (id: string, body: PlainRecord = {}) => ({
  submitMethod: 'generation' as const,
  payload: { model: 'image_gpt', workspace: 'poster', client_request_id: id, output_count: 1, ...body },
});
/** A request that had been sent when the client quit. */
const left = (fields: Partial<GenerationTask> = {}): GenerationTask => {
  const { id = 'request-1' } = fields;
  return aTask({
    page: 'poster',
    status: '提交任务',
    outputDir: '/out',
    generationSubmissionState: 'unknown',
    regenerateRequest: request(id),
    ...fields,
  });
};
const accepted = (fields: Partial<GenerationTask> = {}) =>
  left({ taskId: 'image_1', status: '生成中', generationSubmissionState: undefined, ...fields });

const missing: OriginalRequestLookup = {
  kind: 'unresolved',
  source: 'lookup',
  reason: 'not_found',
  retryAfterSeconds: 1,
};
const done = { status: 'completed', result_urls: [image], charged_points: 1 };

function fakeApi(reply: unknown = done, lookup: unknown = missing) {
  const answer = async (value: unknown) => {
    if (value instanceof Error) throw value;
    return value;
  };
  const api = {
    queryTask: vi.fn((taskId: string) => answer(reply).then((own) => ({ task_id: taskId, ...Object(own) }))),
    lookupOriginalGenerationRequest: vi.fn((..._request: unknown[]) => answer(lookup)),
  };
  return api as typeof api & ApiClient;
}

const card = (id = 'request-1') => loadGenerationTasks().find((task) => task.id === id);

/** Signs in on what is stored, and lets some time pass. */
async function signIn(api: ApiClient, time = SECOND): Promise<LegacyImageRecovery> {
  const recovery = new LegacyImageRecovery(api, session);
  recovery.start();
  await vi.advanceTimersByTimeAsync(time);
  return recovery;
}

beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  openTestPage();
  beginAccountScope(session);
});
afterEach(() => vi.unstubAllGlobals());

const queued = { page: 'multi_image', taskId: 'imageq_1' } as const;
it.each<[string, GenerationTask, boolean]>([
  ['sent, and nothing heard', left(), true],
  ['accepted and open', accepted(), true],
  ['a white background that was interrupted', accepted({ page: 'white', status: '等待恢复' }), true],
  ['queued', accepted({ ...queued, status: '排队中' }), true],
  ['not saved yet', accepted({ status: '保存部分失败' }), true],
  ['saved', accepted({ status: '已完成' }), false],
  ['failed', accepted({ status: '生成失败' }), false],
  ['never sent', left({ generationSubmissionState: 'unconfirmed' }), false],
  ['a matter for support', left({ generationSubmissionState: 'support_required' }), false],
  [
    'a queued one under review',
    accepted({ ...queued, status: '任务回执待核对', generationSubmissionState: 'support_required' }),
    true,
  ],
  [
    'saved, at an unknown price',
    accepted({ page: 'multi_image', status: '已完成', details: { legacyImageSettlement: 'pending' } }),
    true,
  ],
  ['a replay', accepted({ details: { replaySourceTaskId: 'a' } }), false],
  ['of an agent', accepted({ details: { agentRunId: 'a' } }), false],
  ['of the outfit page', accepted({ page: 'outfit_batch' }), false],
  ['a video', accepted({ page: 'video' }), false],
  ['newer', accepted({ generationRoute: 'v2' }), false],
  [
    'an analysis of an image set',
    aTask({ page: 'ecommerce_set_designer', taskId: 'a', status: '等待结果' }),
    false,
  ],
])('%s', (_, fields, isNeeded) => {
  const task = { ...fields, updatedAt: new Date(NOW).toISOString() };
  expect(needsLegacyRecovery(task, NOW + 45 * SECOND)).toBe(isNeeded);
  const isAlways = task.details?.legacyImageSettlement === 'pending';
  expect(needsLegacyRecovery(task, NOW + 44 * SECOND)).toBe(isAlways);
});

it('recovers the requests of the last run at once', async () => {
  const { requests } = fakeSaving();
  upsertGenerationTask(accepted());
  upsertGenerationTask(accepted({ id: 'white', page: 'white', taskId: 'image_2', status: '等待恢复' }));
  const unsent = { generationSubmissionState: 'unconfirmed', regenerateRequest: undefined } as const;
  upsertGenerationTask(left({ ...unsent, id: 'unsent', page: 'white', status: '等待创建' }));
  upsertGenerationTask(aTask({ id: 'all', status: '上传素材', details: { taskRole: 'split_summary' } }));
  await signIn(fakeApi());
  expect(['request-1', 'white', 'unsent', 'all'].map((id) => card(id)?.status)).toEqual([
    ...['已完成', '已完成', '提交失败', '提交失败'],
  ]);
  expect(requests).toHaveLength(2);
});

it('goes on while a picture takes long to arrive', async () => {
  fakeSaving({ saveGeneratedImages: () => new Promise(() => {}) });
  const api = fakeApi();
  upsertGenerationTask(accepted());
  await signIn(api);
  upsertGenerationTask(accepted({ id: 'later', taskId: 'image_2' }));
  await vi.advanceTimersByTimeAsync(3 * MINUTE);
  expect(api.queryTask.mock.calls).toEqual([['image_1'], ['image_2']]);
});

it('asks for a task that is still at work as often as its page would', async () => {
  fakeSaving();
  const api = fakeApi({ status: 'processing' });
  upsertGenerationTask(accepted());
  await signIn(api, 3 * MINUTE);
  const { length } = api.queryTask.mock.calls;
  expect(length).toBeGreaterThan(30);
  expect(length).toBeLessThan(45);
  api.queryTask.mockResolvedValue({ ...done, task_id: 'image_1' });
  await vi.advanceTimersByTimeAsync(6 * SECOND);
  expect(card()).toMatchObject({ status: '已完成' });
});

it('leaves alone what somebody works on', async () => {
  const api = fakeApi();
  upsertGenerationTask(accepted());
  upsertGenerationTask(left({ id: 'uploading', generationSubmissionState: 'unconfirmed' }));
  for (const id of ['request-1', 'uploading']) acquireBatchPollTask(id);
  await signIn(api, 10 * MINUTE);
  expect(api.queryTask).not.toHaveBeenCalled();
  expect(card('uploading')).toMatchObject({ status: '提交任务' });
});

it('waits with its save while the user saves from the card', async () => {
  const { requests } = fakeSaving();
  upsertGenerationTask(accepted());
  const release = claimTaskSave('actor-1', { id: 'request-1' });
  await signIn(fakeApi(), 2 * MINUTE);
  expect(requests).toEqual([]);
  release?.();
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  expect(requests).toHaveLength(1);
});

it('leaves pictures where their user has put them while it asked', async () => {
  const { requests } = fakeSaving();
  const api = fakeApi();
  upsertGenerationTask(accepted({ status: '保存失败', resultImages: [image] }));
  api.queryTask.mockImplementationOnce(async () => {
    const task = accepted({ status: '保存失败', outputDir: '/mine' });
    await saveCardResults({ task, images: [image], target: 'own folder', isPartial: false });
    return { ...done, task_id: 'image_1' };
  });
  await signIn(api, MINUTE);
  expect(requests.map(({ outputDir }) => outputDir)).toEqual(['/mine']);
  expect(card()).toMatchObject({ status: '已完成', outputDir: '/mine' });
});

it('looks a request up as the service knows it', async () => {
  const api = fakeApi();
  const body = { business_mode: 'crossBorder', workspace: 'multi_image' };
  upsertGenerationTask(left({ businessMode: 'crossBorder', regenerateRequest: request('request-1', body) }));
  await signIn(api);
  expect(api.lookupOriginalGenerationRequest.mock.calls).toEqual([
    ['request-1', 1, 'image_gpt', 'cross', 'poster'],
  ]);
});

const stopped = { kind: 'stopped', source: 'lookup', reason: 'outcome_unknown' };
it.each<[unknown, Partial<GenerationTask>]>([
  [
    { kind: 'accepted', taskId: 'image_9' },
    { status: '已完成', taskId: 'image_9' },
  ],
  [{ kind: 'rejected' }, { status: '提交失败', generationSubmissionState: 'rejected' }],
  [
    { ...stopped, requiresSupport: false },
    { status: '提交失败', chargedPoints: '0' },
  ],
  [
    { ...stopped, requiresSupport: true },
    { status: '结果待确认', generationSubmissionState: 'support_required' },
  ],
  [{ kind: 'accepting' }, { status: '提交任务', generationSubmissionState: 'unknown' }],
  [missing, { status: '等待恢复', generationSubmissionState: 'unknown' }],
  [transportError('network_error'), { status: '提交任务', generationSubmissionState: 'unknown' }],
])('a lookup that says %j', async (lookup, expected) => {
  fakeSaving();
  upsertGenerationTask(left());
  await signIn(fakeApi(done, lookup));
  expect(card()).toMatchObject(expected);
});

it('gives a request up that the service has not known for as long as it could still arrive', async () => {
  const api = fakeApi();
  upsertGenerationTask(left());
  await signIn(api, 10 * MINUTE);
  api.lookupOriginalGenerationRequest.mockResolvedValueOnce({ kind: 'accepting' });
  await vi.advanceTimersByTimeAsync(20 * MINUTE);
  expect(card()).toMatchObject({ status: '等待恢复' });
  await vi.advanceTimersByTimeAsync(3 * MINUTE);
  expect(card()).toMatchObject({
    status: '提交已停止等待',
    generationSubmissionState: 'support_required',
    details: { legacyLookupEvidence: 'not_found' },
  });
  const asked = api.lookupOriginalGenerationRequest.mock.calls.length;
  await vi.advanceTimersByTimeAsync(60 * MINUTE);
  expect(api.lookupOriginalGenerationRequest).toHaveBeenCalledTimes(asked);
});

it('counts the time since the sending, also while the client was closed, once it was told so for some minutes', async () => {
  const hoursAgo = new Date(NOW - 120 * MINUTE).toISOString();
  const request = left({ details: { legacySentAt: hoursAgo, legacyLostAt: hoursAgo } });
  expect(lookupNote(request)).toBe('正在确认原请求是否送达');
  upsertGenerationTask(request);
  await signIn(fakeApi(), 4 * MINUTE);
  const waiting = card();
  expect(waiting).toMatchObject({ status: '等待恢复', details: { legacySentAt: hoursAgo } });
  const end = nowText(new Date(NOW + 7 * MINUTE)).slice(0, 5);
  expect(waiting && lookupNote(waiting)).toBe(`正在确认原请求是否送达，最晚 ${end} 有结果`);
  await vi.advanceTimersByTimeAsync(3 * MINUTE);
  expect(card()).toMatchObject({ status: '提交已停止等待', details: { legacyLookupEvidence: 'not_found' } });
});

it('asks for twenty tasks at a time, and first for those that have waited longest', async () => {
  const api = fakeApi({ status: 'processing' });
  for (let task = 0; task < 25; task += 1) {
    upsertGenerationTask(accepted({ id: `r${task}`, taskId: `image_${task}` }));
  }
  const asked = () => new Set(api.queryTask.mock.calls.map(([taskId]) => taskId)).size;
  await signIn(api);
  expect([asked(), api.queryTask.mock.calls.length]).toEqual([20, 20]);
  await vi.advanceTimersByTimeAsync(30 * SECOND);
  expect(asked()).toBe(25);
});

it('saves what is missing after ever longer pauses, while the card keeps its status', async () => {
  const { requests, refuse, saved } = fakeSaving();
  refuse(image);
  upsertGenerationTask(accepted());
  const api = fakeApi();
  await signIn(api, 60 * MINUTE);
  expect(card()).toMatchObject({ status: '保存失败', message: '第 1 个结果：本地文件写入失败' });
  expect(requests.length).toBeGreaterThan(8);
  expect(requests.length).toBeLessThan(25);
  refuse();
  await vi.advanceTimersByTimeAsync(6 * MINUTE);
  expect(card()).toMatchObject({ status: '已完成' });
  expect(saved).toHaveLength(1);
});

it.each([
  ['does not answer', transportError('network_error')],
  ['has forgotten the task', new ApiRequestError(404, {})],
])('saves a known result while the service %s', async (_, failure) => {
  fakeSaving();
  upsertGenerationTask(accepted({ status: '待保存结果', generationOriginalResultImages: [image] }));
  await signIn(fakeApi(failure));
  expect(card()).toMatchObject({ status: '已完成' });
});

describe('what a task has cost', () => {
  const multiImage = { page: 'multi_image', selectedClientModel: 'image_nanoBanana2' } as const;

  it('is asked for until it is certain, without saving again', async () => {
    const { requests } = fakeSaving();
    upsertGenerationTask(accepted(multiImage));
    const api = fakeApi({ ...done, actual_points: 2 });
    await signIn(api);
    expect(card()).toMatchObject({ status: '已完成', details: { legacyImageSettlement: 'pending' } });
    api.queryTask.mockResolvedValue({ ...done, task_id: 'image_1', charged_points: 2 });
    await vi.advanceTimersByTimeAsync(30 * SECOND);
    expect(card()).toMatchObject({ chargedPoints: '2', details: { legacyImageSettlement: 'confirmed' } });
    expect(requests).toHaveLength(1);
  });

  const underReview = {
    ...queued,
    status: '任务回执待核对',
    generationSubmissionState: 'support_required',
    chargedPoints: '3',
  } as const;
  const refund = { client_request_id: 'request-1', status: 'failed', charged: false, charged_points: 0 };
  it.each<[string, object, Partial<GenerationTask>]>([
    ['came back', refund, { status: '生成失败', message: '已退款，实扣 0 点。', chargedPoints: '0' }],
    ['is contradictory', { ...refund, charged_points: 3 }, { status: '任务回执待核对', chargedPoints: '3' }],
    ["is another request's", { ...refund, client_request_id: 'b' }, { status: '任务回执待核对' }],
  ])('%s', async (_, reply, expected) => {
    upsertGenerationTask(accepted(underReview));
    await signIn(fakeApi(reply));
    expect(card()).toMatchObject(expected);
  });
});

it.each<[Partial<GenerationTask>[], string, string]>([
  [[{ status: '已完成' }, { status: '已完成' }], '已完成', '已自动保存 2 张图片'],
  [[{ status: '已完成' }, { status: '生成失败' }], '部分失败', '部分失败：已生成 1/2 张'],
  [[{ status: '生成失败', message: '内容违规' }, { status: '提交失败' }], '提交失败', '图片 1：内容违规'],
  [
    [{ status: '已完成' }, { status: '提交已停止等待', generationSubmissionState: 'support_required' }],
    '部分失败',
    '部分失败：已生成 1/2 张',
  ],
  [[{ status: '已完成' }, { status: '等待恢复' }], '等待恢复', '已生成 1/2 张，其他任务正在处理'],
  [[{ status: '等待恢复' }, { status: '等待恢复' }], '等待恢复', '2 个任务正在恢复连接'],
  [[{ status: '已完成' }, { status: '生成中' }], '生成中', '已处理 1/2 张'],
])('the record of several requests follows them: %j', async (children, status, message) => {
  const summary = { page: 'hot_clone', outputCount: '2', details: { taskRole: 'split_summary' } } as const;
  upsertGenerationTask(aTask({ ...summary, id: 'all', status: '生成中' }));
  for (const [place, child] of children.entries()) {
    const details = { parentRequestId: 'all', sourceIndex: String(place) };
    upsertGenerationTask(
      accepted({ id: `c${place}`, taskId: `image_${place}`, page: 'hot_clone', details, ...child }),
    );
    acquireBatchPollTask(`c${place}`);
  }
  await signIn(fakeApi());
  expect(card('all')).toMatchObject({ status, message });
});

it('ends with its sign-in', async () => {
  const api = fakeApi({ status: 'processing' });
  upsertGenerationTask(accepted());
  const recovery = await signIn(api);
  recovery.stop();
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  await signIn(api);
  beginAccountScope({ actor_user_id: 2 });
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  expect(api.queryTask).toHaveBeenCalledTimes(2);
});

describe('after the clock was set back by eight hours', () => {
  const setClockBack = () => vi.setSystemTime(Date.now() - 8 * 60 * MINUTE);

  it('a request whose reply was lost is looked up after the usual wait', async () => {
    const api = fakeApi();
    await signIn(api);
    upsertGenerationTask(left());
    setClockBack();
    await vi.advanceTimersByTimeAsync(2 * MINUTE);
    expect(api.lookupOriginalGenerationRequest).toHaveBeenCalled();
  });

  it('a request that is being prepared does not count as never sent', async () => {
    await signIn(fakeApi());
    upsertGenerationTask(left({ generationSubmissionState: 'unconfirmed' }));
    setClockBack();
    await vi.advanceTimersByTimeAsync(40 * SECOND);
    expect(card()?.status).toBe('提交任务');
  });

  it('the wait for a request that the service does not know starts again', async () => {
    upsertGenerationTask(left());
    await signIn(fakeApi(), 10 * MINUTE);
    setClockBack();
    await vi.advanceTimersByTimeAsync(20 * MINUTE);
    expect(card()?.status).toBe('等待恢复');
    await vi.advanceTimersByTimeAsync(5 * MINUTE);
    expect(card()?.status).toBe('提交已停止等待');
  });

  it('a failed save is tried again', async () => {
    const saving = fakeSaving();
    saving.refuse(image);
    upsertGenerationTask(accepted());
    await signIn(fakeApi(), 10 * MINUTE);
    expect(card()?.status).toBe('保存失败');
    saving.refuse();
    setClockBack();
    await vi.advanceTimersByTimeAsync(6 * MINUTE);
    expect(card()?.status).toBe('已完成');
  });
});
