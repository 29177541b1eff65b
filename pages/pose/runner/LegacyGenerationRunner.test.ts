import { IDBFactory, IDBKeyRange } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { paidCalls } from '../../../contracts/values/paidCalls';
import { memoryStorage, openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import type { PageStorage } from '../../base/surroundings';
import { cardView } from '../../tasks/cards/cardView';
import { isJustMade } from '../../tasks/generation-v2/planOrder';
import { type LegacyRunnerPage, loadLegacyPending } from '../../tasks/pose-receipts/legacyJournal';
import { poseGenerationTasks } from '../../tasks/pose-receipts/poseGenerationTasks';
import { poseTerminalDb } from '../../tasks/pose-receipts/poseTerminalDb';
import {
  findPoseTerminalReceipt,
  writePoseTerminalReceipt,
} from '../../tasks/pose-receipts/poseTerminalReceipts';
import { repeatingOf } from '../../tasks/records/requestStage';
import { canReplayTask } from '../../tasks/replay/canReplayTask';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { noMessage } from '../../ui/Tone';
import { buildPoseGenerationTask } from '../generation/buildPoseGenerationTask';
import { emptyDraft } from '../generation/poseGenerationDraft';
import { buildOutfitTaskDraft } from '../outfit/buildOutfitTaskDraft';
import { classifySubmitFailure } from './classifySubmitFailure';
import { LegacyGenerationRunner } from './LegacyGenerationRunner';
import type { LegacyCalls } from './RunnerContext';

const session = { actor_user_id: 7, access_token: 'token' };
const done = { task_id: 'image_1', status: '2', result_urls: ['https://files.test/1.png'] };
const aJob = (id = 'job', index = 0) =>
  buildPoseGenerationTask({
    session,
    id,
    batchId: 'batch',
    index,
    businessMode: 'domestic',
    outputDir: '/out',
    draft: { ...emptyDraft, settings: { ...emptyDraft.settings, model: 'image_gpt', prompt: '自然光' } },
    garment: { assetId: 'dress', name: 'dress' },
    garmentOutputNumber: 1,
    pose: { templateId: 'stand', name: '站姿' },
    references: ['a', 'b', 'c'].map((name) => ({ url: `https://photos.test/${name}` })),
  });

const photo = (id: string) => ({ id, name: id, url: `https://photos.test/${id}` });
const anOutfit = () =>
  buildOutfitTaskDraft({
    id: 'job',
    batchId: 'batch',
    pair: { id: 'pair', garmentId: 'dress', modelId: 'base' },
    garment: photo('dress'),
    model: photo('base'),
    businessMode: 'domestic',
    session,
    settings: { model: 'image_nanoBanana2', resolution: '1K', ratio: '3:4', requirements: '' },
    outputDir: '/out',
  });

let storage: PageStorage;
const lookUp = vi.fn();
let runner: LegacyGenerationRunner;
const shown = () => poseGenerationTasks([], 'domestic').tasks;
const untilStatus = (status: string) => vi.waitFor(() => expect(shown()[0]?.status).toBe(status), 10_000);

function open(reply: unknown = done, page: LegacyRunnerPage = 'pose_generation') {
  runner?.stop();
  openTestPage(storage);
  beginAccountScope(session);
  const submitGeneration = vi.fn<LegacyCalls['submitGeneration']>(async (body, beforeSend) => {
    beforeSend?.(body);
    return reply;
  });
  const apiClient = {
    submitGeneration,
    queryTask: async () => reply,
    lookupOriginalGenerationRequest: lookUp,
  };
  runner = new LegacyGenerationRunner({
    apiClient,
    businessMode: 'domestic',
    page,
    draftRevisionRef: { current: 0 },
  });
  runner.start();
  return submitGeneration;
}

beforeEach(() => {
  storage = memoryStorage();
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('IDBKeyRange', IDBKeyRange);
});
afterEach(() => runner?.stop());

test('killed while saving, it asks the host for the same file again', async () => {
  const interrupted = vi.fn<typeof orvanta.saveGeneratedImages>(() => new Promise(() => {}));
  fakeSaving({ saveGeneratedImages: interrupted });
  open();
  await runner.submitTasks(async () => [aJob()]);
  await vi.waitFor(() => expect(interrupted).toHaveBeenCalled(), 10_000);
  const host = fakeSaving({ localPreviewExists: async () => true });
  open();
  await untilStatus('已完成');
  expect(host.requests).toEqual(interrupted.mock.calls[0]);
  expect(host.requests).toMatchObject([{ resultKeys: ['job 1/1'] }]);
});

test('a page that is opened while its picture is being saved takes over without an error', async () => {
  fakeSaving({ localPreviewExists: async () => true });
  open();
  await runner.submitTasks(async () => [aJob()]);
  await untilStatus('已完成');
  const [receipt] = shown().map(findPoseTerminalReceipt);
  const write = (message: string) => receipt && writePoseTerminalReceipt({ ...receipt, message });
  const messages = ['by the runner that has stopped', 'by the page'];
  expect(await Promise.all(messages.map(write))).toMatchObject(messages.map((message) => ({ message })));
});

test('pictures that take long to arrive keep no others waiting', async () => {
  const save = vi.fn<typeof orvanta.saveGeneratedImages>(() => new Promise(() => {}));
  fakeSaving({ saveGeneratedImages: save });
  let tasks = 0;
  open().mockImplementation(async (body, beforeSend) => {
    beforeSend?.(body);
    return { ...done, task_id: `image_${++tasks}` };
  });
  await runner.submitTasks(async () => ['a', 'b', 'c', 'd', 'e'].map(aJob));
  await vi.waitFor(() => expect(save).toHaveBeenCalledTimes(5), 10_000);
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  open();
  await vi.waitFor(() => expect(save).toHaveBeenCalledTimes(9), 10_000);
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(save).toHaveBeenCalledTimes(10), 10_000);
});

test('a picture that could not be saved counts as open, and is saved after a restart', async () => {
  const failure = { index: 0, ok: false, path: '', error: '下载失败', stage: 'download' } as const;
  fakeSaving({ saveGeneratedImages: async () => ({ results: [failure] }) });
  open();
  await runner.submitTasks(async () => [aJob()]);
  await untilStatus('保存失败');
  expect(runner.getState().pending).toMatchObject([{ status: '保存失败' }]);
  const host = fakeSaving({ localPreviewExists: async () => true });
  open();
  await untilStatus('已完成');
  expect([host.saved.length, runner.getState().pending]).toEqual([1, []]);
  using _ = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 49 * 60 * 60_000);
  expect(shown()).toEqual([]);
});

test.each([
  ['pose_generation', aJob],
  ['outfit_batch', anOutfit],
] as const)(
  '%s offers a picture again that the service has not given for ten minutes',
  async (page, task) => {
    const failure = { index: 0, ok: false, path: '', error: '下载失败', stage: 'download' } as const;
    fakeSaving({ saveGeneratedImages: async () => ({ results: [failure] }) });
    open(done, page);
    await runner.submitTasks(async () => [task()]);
    const startedAt = Date.now();
    using now = vi.spyOn(Date, 'now');
    const after = async (minutes: number) => {
      now.mockReturnValue(startedAt + minutes * 60_000);
      await runner.recoverPending();
      return runner.getState().pending.map((each) => [repeatingOf(each), canReplayTask(each)]);
    };
    expect([await after(1), await after(5), await after(9), await after(12)]).toEqual([
      ...Array(3).fill([['wait', false]]),
      [['lost', true]],
    ]);
    open(done, page);
    expect(await after(13)).toEqual([['lost', true]]);
    const host = fakeSaving({ localPreviewExists: async () => true });
    await after(14);
    await vi.waitFor(() => expect([host.saved.length, runner.getState().pending]).toEqual([1, []]), 10_000);
  },
);

test('the card of a pose that takes long says so, however late it was sent', async () => {
  fakeSaving();
  open({ task_id: 'image_1', status: 'running' });
  await runner.beginQuote(async () => [aJob()]);
  const startedAt = Date.now() + 48 * 60 * 60_000;
  using now = vi.spyOn(Date, 'now').mockReturnValue(startedAt);
  await runner.continueUnsubmitted();
  const place = { images: [], canRegenerate: false, isReplayable: false };
  const after = async (minutes: number) => {
    now.mockReturnValue(startedAt + minutes * 60_000);
    await runner.recoverPending();
    return shown().map((task) => cardView(task, place).isSlow);
  };
  expect([await after(14), await after(16), await after(17)]).toEqual([[false], [true], [true]]);
});

test('a picture whose save takes long counts as just made at its end', async () => {
  const start = Date.now();
  const localPreviewExists = async () => {
    vi.setSystemTime(start + 60_000);
    return true;
  };
  fakeSaving({ localPreviewExists });
  open();
  await runner.submitTasks(async () => [aJob()]);
  await untilStatus('已完成');
  expect(shown().filter(isJustMade)).toHaveLength(1);
  vi.useRealTimers();
});

const notFound = { kind: 'unresolved', source: 'lookup', reason: 'not_found', retryAfterSeconds: 3 };

test('what the service refuses after the end of the login can be ordered again at the next one', async () => {
  fakeSaving();
  open().mockImplementation(async (body, beforeSend) => {
    beforeSend?.(body);
    beginAccountScope();
    throw new ApiRequestError(401, { detail: '登录状态已失效' });
  });
  lookUp.mockResolvedValue(notFound);
  await runner.submitTasks(async () => [aJob()]);
  open();
  await untilStatus('提交失败');
});

test('a request that never arrived ends, and can be regenerated', async () => {
  fakeSaving();
  open().mockImplementation(async (body, beforeSend) => {
    beforeSend?.(body);
    throw new ApiRequestError(0, {}, 'lost');
  });
  lookUp.mockResolvedValue(notFound);
  await runner.submitTasks(async () => [aJob()]);
  const sentAt = Date.now();
  using now = vi.spyOn(Date, 'now');
  const after = async (waitMs: number) => {
    now.mockReturnValue(sentAt + waitMs);
    await runner.recoverPending();
    return [shown()[0]?.status, shown().some((task) => canReplayTask(task))];
  };
  expect(await after(0)).toEqual(['提交状态待核对', false]);
  expect(await after(paidCalls.others.limitMs)).toEqual(['提交状态待核对', false]);
  expect(await after(22 * 60_000)).toEqual(['提交失败', true]);
  // The form can hold other pictures by now.
  expect(runner.getState().message).toBe(noMessage);
});

test('a review is sent once, and not after the form has changed', async () => {
  fakeSaving({ localPreviewExists: async () => true });
  const submit = open();
  await runner.beginQuote(async () => [aJob()]);
  runner.invalidateQuote();
  await runner.confirmQuote();
  expect([runner.getState().message.text, submit.mock.calls]).toEqual([
    '本次换装准备已失效，请重新点击生成',
    [],
  ]);
  runner.invalidateQuote();
  expect(runner.getState().message.text).toBe('');

  const review = await runner.beginQuote(async () => [aJob('other')]);
  expect(review?.tasks.map(({ id }) => id)).toEqual(['job']);
  await runner.confirmQuote();
  await runner.confirmQuote();
  await vi.waitFor(() => expect(runner.getState().message.text).toBe('原结果已保存'), 10_000);
  expect(submit).toHaveBeenCalledOnce();
  runner.invalidateQuote();
  expect(runner.getState().message.text).toBe('');
});

test('a save whose receipt was refused is recorded later, without a second file', async () => {
  const host = fakeSaving({ localPreviewExists: async () => true });
  open();
  const { put } = poseTerminalDb();
  const writes = vi
    .spyOn(poseTerminalDb(), 'put')
    .mockImplementation((receipt) =>
      receipt.phase === 'saved' ? Promise.reject(new Error('full')) : put(receipt),
    );
  await runner.submitTasks(async () => [aJob()]);
  await vi.waitFor(() => expect(runner.getState().message.text).toContain('本地终态记录暂无法保存'), 10_000);
  writes.mockRestore();
  await runner.recoverPending();
  await untilStatus('已完成');
  expect([host.saved.length, loadLegacyPending('domestic', undefined, 'pose_generation')]).toEqual([1, []]);
});

test.each([
  [{ ...done, result_urls: ['https://files.test/1.png', 'https://files.test/2.png'] }, '结果待核查'],
  [{ task_id: 'image_1', status: 'timeout_refunded', terminal: true, charged_points: 0 }, '生成失败'],
  [{ ...done, client_request_id: 'another' }, '提交状态待核对'],
  [{ ...done, model: 'image_nanoBanana2' }, '提交状态待核对'],
])('the reply %j saves nothing and reads %s', async (reply, status) => {
  const host = fakeSaving();
  open(reply);
  await runner.submitTasks(async () => [aJob()]);
  await untilStatus(status);
  expect(host.requests).toEqual([]);
});

test.each([
  [() => [], '每批换装需要1–100个任务'],
  [() => [aJob('a'), aJob('b')], '本批存在重复'],
  [() => [{ ...aJob(), regenerateRequest: aJob('other').regenerateRequest }], '原请求参数不完整'],
])('a faulty batch is neither stored nor sent (%#)', async (build, refusal) => {
  fakeSaving();
  const submit = open();
  await runner.submitTasks(async () => build());
  expect([runner.getState().message.text, shown(), submit.mock.calls]).toEqual([
    expect.stringContaining(refusal),
    [],
    [],
  ]);
});

const refused = { allowed: false, charged: false };
test.each([
  [401, {}, true],
  [401, { detail: '登录已失效' }, false],
  [400, { ...refused, client_request_id: 'another' }, true],
  [401, { data: { task_id: 'image_1' } }, true],
  [200, refused, false],
  [409, refused, false],
  [429, refused, true],
  [400, { ...refused, code: 'invalid_json' }, true],
  [402, { allowed: false }, true],
  [400, { code: 'not-connected' }, false],
  [0, {}, true],
])('after status %i with %j the outcome is uncertain: %s', (status, payload, uncertain) => {
  expect(classifySubmitFailure(new ApiRequestError(status, payload, ''), true, 'id').uncertain).toBe(
    uncertain,
  );
});
