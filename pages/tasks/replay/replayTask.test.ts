import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { transportError } from '../../../contracts/errors/transportError';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import { buildGenerationV2TerminalReceipt } from '../../../contracts/generation-v2/taskReceipts';
import type { PlainRecord } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import type { GenerationTask, RegenerateRequest } from '../records/GenerationTask';
import {
  loadGenerationTasks,
  TASK_STORE_CHANGE_EVENT,
  upsertGenerationTask,
} from '../records/generationTaskStore';
import type { TaskStatus } from '../records/requestStage';
import { aPosterBody } from '../testing/aPendingRequest';
import { aTask } from '../testing/aTask';
import { fakeSaving } from '../testing/fakeSaving';
import { aLookup, aReceipt, aResult } from '../testing/imageCalls';
import {
  canReplayTask,
  isBeingReplayed,
  isMadeAgain,
  type ReplayRefusal,
  replayRefusal,
} from './canReplayTask';
import { recoverReplayTasks } from './recoverReplayTasks';
import { replayTask } from './replayTask';

const image = 'https://r.test/a';
const session = { access_token: 't', actor_user_id: 1 };

const request = (body: PlainRecord = {}): RegenerateRequest => ({
  submitMethod: 'generation',
  payload: {
    model: 'image_gpt',
    business_mode: 'domestic',
    client_request_id: 'source',
    output_count: 4,
    ...body,
  },
});
const source = (fields: Partial<GenerationTask> = {}): GenerationTask =>
  aTask({
    id: 'source',
    title: '夏季/杯子',
    status: '已完成',
    outputDir: '/out',
    regenerateRequest: request(),
    ...fields,
  });
const v2 = (body: PlainRecord = {}): RegenerateRequest => ({
  submitMethod: 'generation-v2',
  payload: aPosterBody('source', body),
});

/** The service has confirmed the failure; the record stays marked as possibly sent. */
function failedV2(count: number): Partial<GenerationTask> {
  const regenerateRequest = v2({ workspace: 'multi_image', output_count: count });
  const reply = aReceipt('source', { status: 'failed', terminal: true, data: { status: 3 } });
  const body = buildGenerationV2Body(regenerateRequest.payload);
  return {
    status: '生成失败',
    taskId: reply.task_id,
    generationSubmissionState: 'unknown',
    regenerateRequest,
    generationTerminalReceipt: buildGenerationV2TerminalReceipt(reply, body, reply.task_id),
  };
}

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2026-12-26T08:00:00Z') });
  openTestPage();
  beginAccountScope(session);
});
afterEach(() => vi.unstubAllGlobals());

it.each<[string, Partial<GenerationTask>, boolean]>([
  ['a finished one', {}, true],
  ['a failed one', { status: '生成失败' }, true],
  [
    'in cross-border mode',
    { businessMode: 'crossBorder', regenerateRequest: request({ business_mode: 'crossBorder' }) },
    true,
  ],
  ['of the other market', { businessMode: 'crossBorder' }, false],
  ['a newer one', { regenerateRequest: v2() }, true],
  ['a newer one that has failed', failedV2(1), true],
  ['a newer one that has failed with two pictures', failedV2(2), false],
  ['a newer one of several pictures', { regenerateRequest: v2({ items: [{}] }) }, false],
  ['a newer one with another model', { regenerateRequest: v2({ model: 'video_minimax_h3' }) }, false],
  ['without a request', { regenerateRequest: undefined }, false],
  ['without a folder', { outputDir: ' ' }, false],
  ['a running one', { status: '生成中' }, false],
  [
    'one that the service refused',
    { status: '提交失败', taskId: undefined, generationSubmissionState: 'unconfirmed' },
    true,
  ],
  ['one whose fate is open', { generationSubmissionState: 'unknown' }, false],
  ['a video', { page: 'video' }, false],
  ['a video by its model', { selectedClientModel: 'video_google_omni' }, false],
  ['a collage', { regenerateRequest: request({ params: { slice_rows: '2' } }) }, false],
  ['a fast main image', { regenerateRequest: { ...request(), submitMethod: 'product_fast' } }, false],
])('%s can be regenerated: %s', (_, fields, isPossible) => {
  expect(canReplayTask(source(fields))).toBe(isPossible);
});

it.each<[Partial<GenerationTask>, boolean]>([
  [{ status: '生成中' }, false],
  [{ status: '等待恢复', generationSubmissionState: 'unknown' }, false],
  [{ status: '结果待核查', generationSubmissionState: 'unknown' }, true],
  [{ status: '已完成' }, true],
  [{ status: '提交失败' }, true],
  [{ status: '提交已停止等待', generationSubmissionState: 'support_required' }, true],
])('while another one made from it is %j: %s', (fields, isPossible) => {
  const replay = aTask({ id: 'replay', details: { replaySourceTaskId: 'source' }, ...fields });
  expect(canReplayTask(source(), [replay])).toBe(isPossible);
});

it.each<[TaskStatus, TaskStatus, boolean]>([
  ['生成失败', '生成中', false],
  ['生成失败', '保存失败', false],
  ['生成失败', '已完成', true],
  ['已完成', '生成中', true],
])('one %s can be repeated while the form has the same picture %s: %s', (status, other, isPossible) => {
  const details = { pictureKey: '杯子' };
  const again = aTask({ id: 'again', taskId: 't', status: other, details });
  expect(canReplayTask(source({ status, details }), [again])).toBe(isPossible);
});

it("a picture that can't be had waits for the one that the form has ordered in its place", () => {
  const details = { pictureKey: '杯子' };
  const again = aTask({ id: 'again', taskId: 't', status: '生成中', details });
  const lost = source({
    status: '保存失败',
    createdAt: '2026-12-25',
    details: { ...details, resultLost: 'yes' },
  });
  const made = { ...again, status: '已完成' } as const;
  const refusals = [[], [again], [made]].map((others) => replayRefusal(lost, others));
  expect(refusals).toEqual([undefined, 'being made', 'made']);
  const found = source({ ...lost, status: '已完成', details: { ...details, resultLost: '' } });
  const failed = { ...again, status: '生成失败', createdAt: '2026-12-26' } as const;
  // Ordered in its place, or beside it when it had been found.
  const isMade = ['2026-12-27', '2026-12-25'].map((updatedAt) =>
    isMadeAgain(failed, [{ ...found, updatedAt }]),
  );
  expect(isMade).toEqual([true, false]);
});

it.each<[string, Partial<GenerationTask>[], boolean]>([
  ['the form has made it since', [{ createdAt: '2026-12-26', details: { pictureKey: '杯子' } }], true],
  ['one was made before', [{ createdAt: '2026-12-24', details: { pictureKey: '杯子' } }], false],
  [
    'another one was ordered beside it',
    [{ createdAt: '2026-12-26', details: { pictureKey: '杯子', pictureRound: '2' } }],
    false,
  ],
  ['its card has made it', [{ details: { replaySourceTaskId: 'source' } }], true],
  [
    'the card of its failed repetition has made it',
    [
      { id: 'second', status: '生成失败', details: { replaySourceTaskId: 'source' } },
      { id: 'third', details: { replaySourceTaskId: 'second' } },
    ],
    true,
  ],
])('a failed picture, when %s, counts as made again: %s', (_, others, isMade) => {
  const failed = source({
    status: '生成失败',
    createdAt: '2026-12-25',
    details: { pictureKey: '杯子' },
  });
  const tasks = others.map((fields) => aTask({ id: 'other', taskId: 't', status: '已完成', ...fields }));
  expect([isMadeAgain(failed, tasks), replayRefusal(failed, tasks)]).toEqual([
    isMade,
    isMade ? 'made' : undefined,
  ]);
});

it.each<[string, string[], Partial<GenerationTask>, ReplayRefusal | undefined]>([
  ['its repetition is being saved', ['source'], { status: '保存失败' }, 'being made'],
  ['the repetition of its repetition is being made', ['second', 'source'], {}, 'being made'],
  ['its source is being made again', ['first', 'first'], {}, 'being made'],
  ['its source has been made again', ['first', 'first'], { status: '已完成' }, 'made'],
  ['its source has failed again', ['first', 'first'], { status: '生成失败' }, undefined],
])('a failed picture without a key, when %s', (_, [last, own], fields, refusal) => {
  const repeats = (id = '') => ({ details: { replaySourceTaskId: id } });
  const failed = { status: '生成失败', createdAt: '2026-12-25', taskId: 't' } as const;
  const card = source({ ...failed, ...(own === 'first' && repeats('first')) });
  const others = [
    aTask({ ...failed, id: 'first' }),
    aTask({ ...failed, id: 'second', ...repeats('source') }),
    aTask({ id: 'last', taskId: 't', status: '生成中', ...repeats(last), ...fields }),
  ];
  expect(replayRefusal(card, [card, ...others])).toBe(refusal);
});

it('of a failed order for three pictures, a card repeats one at a time', () => {
  const details = { pictureKey: '杯子' };
  const failed = source({ status: '生成失败', outputCount: '3', createdAt: '2026-12-25', details });
  const made = { id: 'made', status: '已完成', createdAt: '2026-12-26' } as const;
  const fromCard = ['1', '2', '3'].map((id) =>
    aTask({ ...made, id, details: { ...details, replaySourceTaskId: 'source' } }),
  );
  const cases = [fromCard.slice(1), fromCard, [aTask({ ...made, details })]];
  expect(cases.map((others) => isMadeAgain(failed, others))).toEqual([false, true, true]);
});

type Answer = object | Error;
const task = { task_id: 'image_9', status: 'processing' };
const done = { task_id: 'image_9', status: 'completed', result_urls: [image], charged_points: 1 };

function fakeApi(
  submitted: Answer,
  reply: Answer = done,
  lookup: Answer = { kind: 'accepted', taskId: 'image_9' },
) {
  const answer = async (value: Answer) => {
    if (value instanceof Error) throw value;
    return value;
  };
  const submit = vi.fn((body: PlainRecord, beforeSend?: (body: PlainRecord) => void) => {
    beforeSend?.(body);
    return answer(submitted);
  });
  const api = {
    submitGeneration: submit,
    submitGenerationV2: submit,
    quoteGenerationV2: vi.fn((_body: PlainRecord) => answer({ estimated_points: 1 })),
    queryTask: vi.fn((..._question: unknown[]) => answer(reply)),
    lookupOriginalGenerationRequest: () => answer(lookup),
    lookupGenerationV2Request: async (id: string) =>
      aLookup(id, 'accepted', { task_id: `v2_${id}`, query_path: `/client/generation-v2/tasks/v2_${id}` }),
  };
  return api as unknown as typeof api & ApiClient;
}

it.each<Partial<GenerationTask>>([{ status: '正在恢复连接', taskId: 'image_1' }, { status: '已完成' }])(
  'a picture that its card shows as failed is not made again once it is %j',
  async (found) => {
    const api = fakeApi(task);
    const shown = source({ status: '生成失败' });
    upsertGenerationTask({ ...shown, ...found });
    await expect(replayTask(shown, api, session)).rejects.toThrow('原任务记录已变化');
    expect(api.submitGeneration).not.toHaveBeenCalled();
  },
);

const replay = () => loadGenerationTasks().find(({ details }) => details?.replaySourceTaskId);

/** Regenerates, and returns the error message if it fails. */
async function press(api: ApiClient, from = source()): Promise<string> {
  upsertGenerationTask(from);
  const pressed = replayTask(from, api, session).then(
    () => '',
    (error) => error.message,
  );
  await vi.advanceTimersByTimeAsync(60_000);
  return pressed;
}

describe('a regenerated picture', () => {
  it('is another request, which leaves the first one as it is', async () => {
    const { requests } = fakeSaving();
    const facts = {
      模型: 'Vessa3.0',
      已保存路径: '/out/1.png',
      generationDraftKey: 'form',
      agentRunId: 'run',
    };
    const from = source({ taskId: 'image_1', chargedPoints: '4', details: facts });
    const api = fakeApi(task);
    expect(await press(api, from)).toBe('');
    const { id = '' } = replay() ?? {};
    expect(id).toMatch(/^multi_image-replay-/);
    expect(api.submitGeneration.mock.calls.map(([body]) => body)).toEqual([
      { ...request().payload, client_request_id: id, output_count: 1 },
    ]);
    expect(requests).toMatchObject([{ baseName: `夏季_杯子_重生成_${id.slice(-10)}`, images: [image] }]);
    expect(replay()).toMatchObject({
      status: '已完成',
      taskId: 'image_9',
      chargedPoints: '1',
      outputCount: '1',
    });
    expect(Object.keys(replay()?.details ?? {})).toEqual([
      '模型',
      'replaySourceTaskId',
      'legacySentAt',
      '保存目录',
      '已保存路径',
    ]);
    expect(loadGenerationTasks().find((stored) => stored.id === 'source')).toMatchObject(from);
  });

  it('of the v2 model is quoted again: at an old price the service would refuse it', async () => {
    fakeSaving();
    const api = fakeApi(task);
    await press(api, source({ selectedClientModel: 'image_gpt_2_5', regenerateRequest: v2() }));
    const [priced, sent] = [api.quoteGenerationV2, api.submitGenerationV2].map(
      ({ mock }) => mock.calls[0]?.[0],
    );
    expect(priced).toEqual(sent);
    expect(replay()).toMatchObject({ estimatedPoints: '1' });
  });

  it('of the v2 model is looked up soon when its submission goes into a dead connection', async () => {
    const from = source({ selectedClientModel: 'image_gpt_2_5', regenerateRequest: v2() });
    void press(fakeApi(new Promise(() => {})), from);
    await vi.advanceTimersByTimeAsync(200_000);
    expect(replay()).toMatchObject({ status: '等待恢复', generationSubmissionState: 'unknown' });
  });

  it('of a set lies beside the others', async () => {
    const { requests } = fakeSaving();
    const inSet = {
      page: 'ecommerce_set_designer',
      generationBatchId: 'set',
      details: { 结果序号: '3/6' },
    } as const;
    await press(fakeApi(task), source(inSet));
    const [name] = requests[0]?.imageBaseNames ?? [];
    expect([requests[0]?.subDirs, name]).toEqual([
      ['商品套图_set'],
      expect.stringMatching(/^3_重生成_.{10}$/),
    ]);
  });

  it.each([
    ['being made', task],
    ['there at once', done],
  ])('is sent once, however often the button is pressed, while it is %s', async (_, reply) => {
    fakeSaving();
    const api = fakeApi(reply, task);
    upsertGenerationTask(source());
    for (let times = 0; times < 3; times += 1) {
      void replayTask(source(), api, session).catch(() => {});
      await vi.advanceTimersByTimeAsync(300);
    }
    expect(api.submitGeneration).toHaveBeenCalledTimes(1);
    expect(canReplayTask(source())).toBe(false);
  });

  it('is told to be over to forms that follow the task list', async () => {
    fakeSaving();
    const told: boolean[] = [];
    surroundings.events.addEventListener(TASK_STORE_CHANGE_EVENT, () => told.push(isBeingReplayed(source())));
    await press(fakeApi(task));
    expect([told.includes(true), told.at(-1)]).toEqual([true, false]);
  });

  const refused = new ApiRequestError(402, { allowed: false, charged: false }, '点数不足');
  it.each<[string, Answer[], string, Partial<GenerationTask>]>([
    ['refused', [refused], '点数不足', { status: '提交失败' }],
    [
      'not answered',
      [transportError('network_error')],
      '服务器连接失败，请稍后重试；新请求已保留，请勿重复提交',
      { status: '等待恢复', generationSubmissionState: 'unknown' },
    ],
    ['accepted without a task', [{}], '提交结果待确认，请勿重复点击', { status: '提交待确认' }],
    ['failed', [task, { ...task, status: 'failed' }], '', { status: '生成失败' }],
    [
      'answered with two pictures',
      [task, { ...done, result_urls: [image, 'https://r.test/b'] }],
      '',
      { status: '结果待核查', message: '新任务返回 2 张结果，期望 1 张；请核查任务' },
    ],
  ])('%s', async (_, [submitted = {}, reply], message, expected) => {
    const { requests } = fakeSaving();
    expect(await press(fakeApi(submitted, reply))).toBe(message);
    expect(replay()).toMatchObject(expected);
    expect(requests).toEqual([]);
  });

  it('that the points are too few for says so, which shows the way to more', async () => {
    upsertGenerationTask(source());
    const refusal = expect(replayTask(source(), fakeApi(refused), session)).rejects;
    const told = refusal.toMatchObject({ message: '点数不足', reason: 'points' });
    await vi.advanceTimersByTimeAsync(2_000);
    await told;
  });

  it('is refused when the first one is not what the card shows', async () => {
    upsertGenerationTask(source());
    const changed = source({ regenerateRequest: request({ prompt: 'x' }) });
    await expect(replayTask(changed, fakeApi(task), session)).rejects.toThrow('原任务记录已变化');
    const other = { ...session, actor_user_id: 2 };
    await expect(replayTask(source(), fakeApi(task), other)).rejects.toThrow('缺少完整生成参数');
  });
});

describe('after a restart', () => {
  /** The client quits while the request is in flight. */
  async function restart(from: GenerationTask) {
    fakeSaving();
    upsertGenerationTask(from);
    const api = fakeApi(task);
    api.submitGeneration.mockImplementation((body, beforeSend) => {
      beforeSend?.(body);
      return new Promise(() => {});
    });
    void replayTask(from, api, session);
    await vi.advanceTimersByTimeAsync(1000);
    openTestPage(surroundings.storage);
    beginAccountScope(session);
  }
  const recover = async (api: ApiClient) => {
    void recoverReplayTasks(api, session);
    await vi.advanceTimersByTimeAsync(10_000);
  };

  it('it is found again and saved', async () => {
    await restart(source());
    await recover(fakeApi(task));
    expect(replay()).toMatchObject({ status: '已完成', taskId: 'image_9' });
  });

  it('a v2 one too', async () => {
    await restart(
      source({ generationRoute: 'v2', selectedClientModel: 'image_gpt_2_5', regenerateRequest: v2() }),
    );
    const id = replay()?.id ?? '';
    const api = fakeApi(aReceipt(id), aResult(id));
    await recover(api);
    expect(replay()).toMatchObject({ status: '已完成', taskId: `v2_${id}` });
    expect(api.queryTask).toHaveBeenCalledWith(`v2_${id}`, 'v2', 'image_gpt_2_5');
  });

  it('one that was still being priced was never sent; before, nobody says so', async () => {
    const from = source({ reason: 'points', selectedClientModel: 'image_gpt_2_5', regenerateRequest: v2() });
    upsertGenerationTask(from);
    const api = fakeApi(task);
    api.quoteGenerationV2.mockReturnValueOnce(new Promise(() => {}));
    void replayTask(from, api, session).catch(() => {});
    await recover(api);
    expect(replay()).toMatchObject({ status: '提交中', reason: 'other' });
    openTestPage(surroundings.storage);
    beginAccountScope(session);
    await recover(api);
    expect(replay()).toMatchObject({ status: '提交失败' });
  });

  it('one that never arrived frees the first one after a while', async () => {
    await restart(source());
    const missing = { kind: 'unresolved', source: 'lookup', reason: 'not_found' };
    await recover(fakeApi(task, done, missing));
    expect(canReplayTask(source())).toBe(false);
    await vi.advanceTimersByTimeAsync(21 * 60_000);
    await recover(fakeApi(task, done, missing));
    expect(replay()).toMatchObject({
      status: '提交已停止等待',
      generationSubmissionState: 'support_required',
    });
    expect(canReplayTask(source())).toBe(true);

    // What was not found was the first one.
    const lost = replay();
    if (!lost) throw new Error('There is no record');
    await restart(lost);
    await recover(fakeApi(task, done, missing));
    expect(canReplayTask(lost)).toBe(false);
  });
});
