import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { SUBMISSION_UNCONFIRMED_MESSAGE } from '../../../contracts/errors/unknownOutcome';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import type { GenerationTask } from '../records/GenerationTask';
import {
  loadGenerationTasks,
  TASK_STORE_CHANGE_EVENT,
  upsertGenerationTask,
} from '../records/generationTaskStore';
import { stageOf } from '../records/requestStage';
import { acquireBatchPollTask } from '../records/taskClaims';
import { replayRefusal } from '../replay/canReplayTask';
import { aTask } from '../testing/aTask';
import { fakeSaving } from '../testing/fakeSaving';
import {
  followLegacyPageTask,
  type LegacyPageApi,
  type LegacyPageRequest,
  submitLegacyPageRequest,
} from './legacyPageRequest';

const ID = 'request-1';
const image = 'https://r.test/a';
const reference = 'https://r.test/sent';
const card = () => loadGenerationTasks()[0];

type Answer = object | Error;

/** A service with one reply for the submission and the others for its task queries. */
function fakeApi(submitted: Answer, ...asked: Answer[]) {
  const sent: string[] = [];
  const answer = async (reply?: Answer) => {
    if (reply instanceof Error) throw reply;
    return reply;
  };
  const api = {
    sent,
    submitGeneration: vi.fn(async (body: object, beforeSend?: (body: object) => void) => {
      beforeSend?.(body);
      sent.push(card()?.generationSubmissionState ?? '');
      return answer(submitted);
    }),
    queryTask: vi.fn((_taskId: string) => answer(asked.length > 1 ? asked.shift() : asked[0])),
  };
  return api as typeof api & LegacyPageApi;
}

const press = (api: LegacyPageApi, request: Partial<LegacyPageRequest> = {}) =>
  submitLegacyPageRequest({
    api,
    task: aTask({ page: 'poster', outputDir: '/out', status: '上传素材', progress: 20 }),
    prepare: () => ({ model: 'image_gpt', workspace: 'poster', client_request_id: ID, urls: [reference] }),
    ...request,
  });

/** Advances the clock until the promise resolves. */
async function inTime<Result>(promise: Promise<Result>): Promise<Result> {
  let isKept = false;
  const mark = () => {
    isKept = true;
  };
  promise.then(mark, mark);
  while (!isKept) await vi.advanceTimersByTimeAsync(1000);
  return promise;
}

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2026-12-26T08:00:00Z') });
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
});
afterEach(() => vi.unstubAllGlobals());

const running = { task_id: 'image_1', status: 'processing' };
const done = { task_id: 'image_1', status: 'completed', result_urls: [image], charged_points: 1 };
const lost = new ApiRequestError(0, { code: 'network_error' }, '服务器连接失败，请稍后重试');
const refused = new ApiRequestError(402, { allowed: false, charged: false }, '点数不足');

describe('a request that was sent', () => {
  it.each<[string, Answer[], string, Partial<GenerationTask>]>([
    [
      'is followed',
      [running, running, done],
      'saved',
      { status: '已完成', taskId: 'image_1', chargedPoints: '1' },
    ],
    [
      'shows a picture before it is done',
      [{ ...running, result_urls: ['https://r.test/draft'] }, done],
      'saved',
      { generationOriginalResultImages: [image] },
    ],
    ['is done at once', [done], 'saved', { status: '已完成', message: '已自动保存 1 张图片' }],
    ['is done at once, without a task', [{ ...done, task_id: null }], 'saved', { status: '已完成' }],
    [
      'is accepted with a word about failures',
      [{ task_id: 'image_1', message: '任务已受理，生成失败会自动退点' }, done],
      'saved',
      { status: '已完成' },
    ],
    ['fails at once', [{ task_id: 'image_1', status: 'failed' }], 'failed', { status: '生成失败' }],
    [
      'gets no reply',
      [lost],
      'waiting',
      { status: '等待恢复', generationSubmissionState: 'unknown', message: SUBMISSION_UNCONFIRMED_MESSAGE },
    ],
    [
      'goes into a dead connection',
      [new Promise(() => {})],
      'waiting',
      { status: '等待恢复', generationSubmissionState: 'unknown' },
    ],
    [
      'gets the reply of another request',
      [{ ...running, client_request_id: 'request-2' }],
      'waiting',
      { generationSubmissionState: 'unknown' },
    ],
    ['is accepted without a task', [{ success: true }], 'waiting', { generationSubmissionState: 'unknown' }],
    [
      "gets a gateway's failure",
      [{ status: 'error', message: 'Service Unavailable' }],
      'waiting',
      { status: '等待恢复', generationSubmissionState: 'unknown' },
    ],
    [
      'is answered in a way that proves nothing',
      [new ApiRequestError(409, { error_code: 'TASK_PROTOCOL_UNVERIFIED' }, '')],
      'waiting',
      { status: '等待恢复', generationSubmissionState: 'unknown' },
    ],
    ['is refused', [refused], 'failed', { status: '提交失败', message: '点数不足', chargedPoints: '0' }],
    ['fails', [running, { ...running, status: 'failed' }], 'failed', { status: '生成失败' }],
    [
      'succeeds without a picture',
      [running, { ...done, result_urls: [] }],
      'waiting',
      { status: '等待恢复', taskId: 'image_1' },
    ],
    [
      "is answered with another's picture",
      [running, { ...done, task_id: 'image_2' }],
      'waiting',
      { status: '等待恢复' },
    ],
    ['can no longer be asked for', [running, refused], 'waiting', { status: '等待恢复', taskId: 'image_1' }],
  ])('%s', async (_, [submitted = {}, ...asked], step, expected) => {
    const { requests } = fakeSaving();
    const api = fakeApi(submitted, ...asked);
    expect((await inTime(press(api).ended)).step).toBe(step);
    expect(card()).toMatchObject(expected);
    expect(card()?.generationSubmissionState).toBe(expected.generationSubmissionState);
    expect(api.sent).toEqual(['unknown']);
    expect(requests).toHaveLength(step === 'saved' ? 1 : 0);
  });
});

it('a card can offer 重新生成 as soon as its request is refused', async () => {
  const refusals: unknown[] = [];
  const draw = () => refusals.push(replayRefusal(card() ?? aTask()));
  surroundings.events.addEventListener(TASK_STORE_CHANGE_EVENT, () => queueMicrotask(draw));
  const task = aTask({ page: 'poster', outputDir: '/out', details: { pictureKey: 'cup' } });
  const payload = { model: 'image_gpt', client_request_id: ID, business_mode: 'domestic' };
  await press(fakeApi(refused), { task, prepare: () => payload }).ended;
  expect(refusals.at(-1)).toBeUndefined();
  expect(refusals).toContain('not over');
});

describe('nothing is sent', () => {
  const full = (text: string) => {
    const { setItem } = surroundings.storage;
    vi.spyOn(surroundings.storage, 'setItem').mockImplementation((key, value) => {
      if (value.includes(text)) throw new Error('QuotaExceededError');
      setItem(key, value);
    });
  };

  it.each<[string, string, () => void, Partial<LegacyPageRequest>]>([
    ['when the request does not fit into the storage', '本地未能保存原请求', () => full('"payload"'), {}],
    ['when the mark of a sent request does not', '本地未能保存原请求', () => full('"unknown"'), {}],
    [
      'when an upload fails',
      '商品图上传失败',
      () => {},
      { prepare: () => Promise.reject(new UserRefusal('商品图上传失败')) },
    ],
  ])('%s', async (_, message, arrange, request) => {
    const api = fakeApi(running);
    arrange();
    const { answered, ended } = press(api, request);
    expect(await answered).toMatchObject({ step: 'failed', message: expect.stringContaining(message) });
    expect(await ended).toEqual(await answered);
    expect(card()).toMatchObject({
      status: '提交失败',
      message: expect.stringContaining(message),
      chargedPoints: '0',
    });
    expect(api.sent).toEqual([]);
  });

  it('when the same request was sent before, now or before a restart', async () => {
    const api = fakeApi(running, done);
    fakeSaving();
    const { ended } = press(api);
    expect(await press(api).ended).toMatchObject({ step: 'waiting' });
    await inTime(ended);
    openTestPage(surroundings.storage);
    expect(await press(api).ended).toMatchObject({ step: 'waiting' });
    expect(api.sent).toHaveLength(1);
  });

  it('when the account has changed meanwhile, even to the same one', async () => {
    const api = fakeApi(running);
    const { ended } = press(api, {
      prepare: async () => {
        beginAccountScope({ actor_user_id: 1 });
        return {};
      },
    });
    expect(await ended).toEqual({ step: 'left', message: '' });
    expect(card()).toMatchObject({ status: '上传素材', generationSubmissionState: 'unconfirmed' });
    expect(api.sent).toEqual([]);
  });
});

it.each([
  ['a refusal', new ApiRequestError(401, { detail: '登录状态已失效' }), 'failed'],
  ["a gateway's refusal", new ApiRequestError(401, {}), 'unanswered'],
  ['a broken connection', lost, 'unanswered'],
])('%s after a change of accounts is noted for the one that ordered', async (_, answer, stage) => {
  const api = fakeApi(running);
  api.submitGeneration.mockImplementation(async (body, beforeSend) => {
    beforeSend?.(body);
    beginAccountScope({ actor_user_id: 2 });
    throw answer;
  });
  expect(await press(api).ended).toEqual({ step: 'left', message: '' });
  expect(loadGenerationTasks()).toEqual([]);
  beginAccountScope({ actor_user_id: 1 });
  expect(loadGenerationTasks().map(stageOf)).toEqual([stage]);
});

it('holds its request from the click until the pictures are files', async () => {
  const api = fakeApi(running, running, done);
  const claims: boolean[] = [];
  const saveGeneratedImages = async () => {
    claims.push(acquireBatchPollTask(ID), acquireBatchPollTask('image_1'));
    return { results: [{ index: 0, ok: true, path: '/out/1.png', error: '' }] };
  };
  fakeSaving({ saveGeneratedImages });
  const { ended } = press(api, {
    prepare: () => {
      claims.push(acquireBatchPollTask(ID));
      return {};
    },
  });
  await inTime(ended);
  expect(claims).toEqual([false, false, false]);
  expect([acquireBatchPollTask(ID), acquireBatchPollTask('image_1')]).toEqual([true, true]);
});

it("uses the page's texts, and names its files", async () => {
  const { requests } = fakeSaving();
  const statuses: (string | undefined)[] = [];
  surroundings.events.addEventListener(TASK_STORE_CHANGE_EVENT, () => statuses.push(card()?.status));
  await inTime(
    press(fakeApi(running, running, done), {
      files: { baseName: '杯子_白底图', subDirs: ['夏季'] },
      words: {
        accepted: () => ({ status: '排队中' }),
        polled: () => ({ status: '生成中' }),
        saved: ({ savedCount }) => ({ message: `已存 ${savedCount} 张` }),
      },
    }).ended,
  );
  expect(statuses).toEqual([...['上传素材', '上传素材', '上传素材', '排队中', '生成中', '保存中', '已完成']]);
  expect(card()?.message).toBe('已存 1 张');
  expect(requests).toMatchObject([{ outputDir: '/out', baseName: '杯子_白底图', subDirs: ['夏季'] }]);
});

it('keeps the pictures of a task that failed in part, where each one is paid', async () => {
  const part = { ...done, status: 'failed', result_urls: [image] };
  const submit = (selectedClientModel: string) => {
    const task = aTask({ outputDir: '/out', outputCount: '4', selectedClientModel });
    return inTime(press(fakeApi(running, part), { task: { ...task, id: selectedClientModel } }).ended);
  };
  fakeSaving();
  expect(await submit('image_gpt')).toMatchObject({ step: 'saved' });
  expect(card()).toMatchObject({ status: '部分完成', message: '已生成并保存 1/4 张' });
  expect(await submit('image_nanoBanana2')).toMatchObject({ step: 'failed' });
});

it('says that a paid picture is not saved yet, never that it failed', async () => {
  const { refuse } = fakeSaving({ sliceGeneratedImage: () => Promise.reject(new Error('gone')) });
  refuse(image);
  expect(await inTime(press(fakeApi(done)).ended)).toMatchObject({ step: 'unsaved' });
  expect(card()).toMatchObject({ status: '保存失败', generationOriginalResultImages: [image] });
  const params = { slice_rows: 2, slice_cols: 2 };
  const collage = press(fakeApi(done), { task: aTask({ id: 'collage' }), prepare: () => ({ params }) });
  expect(await inTime(collage.ended)).toMatchObject({ step: 'unsaved' });
  expect(card()).toMatchObject({ id: 'collage', status: '保存失败' });
});

it('a page that is opened again follows its request, unless somebody does', async () => {
  fakeSaving();
  upsertGenerationTask(aTask({ taskId: 'image_1', outputDir: '/out', status: '生成中' }));
  const task = card() ?? aTask();
  const api = fakeApi({}, running, done);
  const [first, second] = [followLegacyPageTask({ api }, task), followLegacyPageTask({ api }, task)];
  expect(await second).toMatchObject({ step: 'waiting' });
  expect(await inTime(first)).toMatchObject({ step: 'saved' });
});

it.each([
  ['linux', 'pics', false],
  ['linux', '~/pics', false],
  ['linux', 'D:\\pics', false],
  ['linux', '/pics', true],
  ['win32', '\\pics', false],
  ['win32', 'D:pics', false],
  ['win32', 'D:/pics', true],
  ['win32', '\\\\nas\\pics', true],
])('on %s a request for the folder %s is sent: %s', async (platform, outputDir, isSent) => {
  fakeSaving({ platform });
  const api = fakeApi({ task_id: 'image_1' });
  const { message } = await inTime(press(api, { task: aTask({ outputDir }) }).answered);
  expect([api.sent.length > 0, message.includes('完整路径')]).toEqual([isSent, !isSent]);
});
