import { IDBFactory, IDBKeyRange } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { memoryStorage, openTestPage } from '../../api/testing/openTestPage';
import { uploadFiles } from '../../api/uploads/uploads';
import { beginAccountScope } from '../../base/accountScope';
import { openOrders } from '../../base/reportOrders';
import type { LocalAssetItem } from '../../library/localAssets';
import { reportTasks } from '../../tasks/cards/reportTasks';
import { loadLegacyPending } from '../../tasks/pose-receipts/legacyJournal';
import { poseGenerationTasks, withAllPoses } from '../../tasks/pose-receipts/poseGenerationTasks';
import { loadGenerationTasks, writeGenerationTasks } from '../../tasks/records/generationTaskStore';
import { isOrdered } from '../../tasks/records/orderedPictures';
import { isAt } from '../../tasks/records/requestStage';
import { MAX_TASKS } from '../../tasks/records/taskRetention';
import { aTask } from '../../tasks/testing/aTask';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { PoseGenerationWorkspace } from './PoseGenerationWorkspace';
import { pendingSummary } from './pendingSummary';
import { recentCyclePoseKeys } from './poseRound';

vi.mock('../../api/uploads/uploads');
vi.mock('../../base/withNamedLock', () => ({ withNamedLock: (_: string, step: () => unknown) => step() }));
vi.mock('../../library/localAssets', () => ({
  importIntoAssetLibrary: async () => ({ ok: true, items: [asset('imported')], errors: [] }),
  loadLocalAssets: async () => ({ items: [asset('model'), asset('dress')] }),
  readLocalAssetAsFile: async ({ id }: LocalAssetItem) => new File([id], id),
}));
vi.mock('../library/importPoseFile', () => ({
  PoseEntryUnavailableError: class extends Error {},
  importPoseTemplateFile: async (_: unknown, id: string) => new File([id], id),
}));

const DRAFT_KEY = 'orvx.pose_generation.workspace.v1:domestic:account:actor-7';
const session = { actor_user_id: 7, access_token: 'token' } as AccountSession;
const never = () => new Promise<never>(() => {});
const submitGeneration = vi.fn<(body: object, beforeSend: (body: object) => void) => Promise<never>>(never);
const apiClient = { getGenerationV2Capabilities: never, submitGeneration } as unknown as ApiClient;
const asset = (id: string) => ({ id, name: id, kind: 'image', size: 1 }) as LocalAssetItem;
const pool = ['a', 'b', 'c'].map((name) => ({ templateId: name, name }));
const settings = {
  model: 'image_gpt',
  resolution: '1K',
  ratio: '3:4',
  prompt: '光',
  mode: 'random',
  count: 1,
};
const model = { assetId: 'model', name: 'model' };
const draft = {
  version: 3,
  model,
  garments: [{ assetId: 'dress', name: 'dress', count: 3 }],
  pool,
  settings,
};

let storage: ReturnType<typeof memoryStorage>;
let workspace: PoseGenerationWorkspace;
const message = () => workspace.getState().message.text;
async function open(stored: object) {
  storage.setItem(DRAFT_KEY, JSON.stringify(stored));
  workspace = new PoseGenerationWorkspace({ apiClient, session, businessMode: 'domestic' });
  await workspace.start();
}

/** It takes no records of poses, which have journal and receipts. */
const fillTaskList = () =>
  writeGenerationTasks(
    Array.from({ length: MAX_TASKS }, (_, place) => aTask({ id: `t${place}`, status: '已完成' })),
  );

beforeEach(() => {
  storage = memoryStorage();
  openTestPage(storage);
  beginAccountScope(session);
  fakeSaving();
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('IDBKeyRange', IDBKeyRange);
  submitGeneration.mockClear();
  vi.mocked(uploadFiles).mockReset();
});
afterEach(() => workspace?.stop());

test('a batch that is stopped while it uploads sends nothing and uses up no pose', async () => {
  let finishUploads = () => {};
  const uploads = new Promise<void>((resolve) => {
    finishUploads = resolve;
  });
  vi.mocked(uploadFiles).mockImplementation(async (_, [file]) => {
    await uploads;
    return [{ url: `https://files.test/${file?.name}` }] as never;
  });
  await open(draft);
  const generating = workspace.generate('/out');
  await vi.waitFor(() => expect(message()).toBe('正在准备素材 · 0/5'));
  await workspace.cancelUnsubmitted();
  finishUploads();
  await generating;
  expect([message(), workspace.isBusy, workspace.unusedCount()]).toEqual([
    '本批尚未提交的任务已停止',
    false,
    3,
  ]);
  expect([submitGeneration.mock.calls, loadLegacyPending('domestic', undefined, 'pose_generation')]).toEqual([
    [],
    [],
  ]);
});

test.each([
  ['text', /^「b.png」无法识别为图片.*[^。]；要用现有素材生成，请停 3 秒再点$/],
  ['', /^请选择有效的图片文件；要用现有素材生成，请停 3 秒再点$/],
])(
  'when one of several chosen files can not be used, none is added, and a click that goes on orders nothing (%#)',
  async (content, refusal) => {
    vi.mocked(uploadFiles).mockImplementation(never);
    await open(draft);
    const type = 'image/png';
    const files = [new File(['GIF89a'], 'a.png', { type }), new File([content], 'b.png', { type })];
    await workspace.importFiles('garment', files);
    expect(workspace.getState().draft.garments).toEqual(draft.garments);
    const goingOn = workspace.generate('/out');
    expect(workspace.isBusy).toBe(false);
    await goingOn;
    expect(message()).toMatch(refusal);
    using _ = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_000);
    void workspace.generate('/out');
    expect(workspace.isBusy).toBe(true);
  },
);

test('uploads that end together show their first and last count only', async () => {
  vi.mocked(uploadFiles).mockImplementation(
    async (_, [file]) => [{ url: `https://files.test/${file?.name}` }] as never,
  );
  await open(draft);
  using _ = vi.spyOn(Date, 'now').mockReturnValue(Date.now());
  const texts = new Set<string>();
  workspace.subscribe(() => texts.add(message()));
  void workspace.generate('/out');
  await vi.waitFor(() => expect(submitGeneration).toHaveBeenCalled());
  expect([...texts].filter(Boolean)).toEqual(['正在抽取参考图…', '正在准备素材 · 0/5', '正在提交任务…']);
});

test('a picture that was refused gets its own pose and number at the next press', async () => {
  vi.mocked(uploadFiles).mockImplementation(
    async (_, [file]) => [{ url: `https://files.test/${file?.name}` }] as never,
  );
  submitGeneration.mockImplementation((body, beforeSend) => {
    beforeSend(body);
    return never();
  });
  submitGeneration.mockImplementationOnce(async (body, beforeSend) => {
    beforeSend(body);
    throw new ApiRequestError(402, { allowed: false, charged: false }, '点数不足');
  });
  fillTaskList();
  await open({ ...draft, settings: { ...settings, mode: 'sequence', avoidRepeatedPoses: false } });
  void workspace.generate('/out');
  await vi.waitFor(() => expect(submitGeneration).toHaveBeenCalledTimes(3));
  await vi.waitFor(() => expect(workspace.next().asked).toHaveLength(1));
  void workspace.generate('/out');
  const ordered = () =>
    loadLegacyPending('domestic', undefined, 'pose_generation').map(
      ({ details }) => `${details.poseGarmentOutputNumber}: ${details.poseTemplateName}`,
    );
  await vi.waitFor(() => expect(ordered().sort()).toEqual(['1: a', '2: b', '3: c']));
  // The home page lists them, too.
  const recent = withAllPoses(loadGenerationTasks()).slice(0, 4);
  expect(recent.map(({ page }) => page)).toEqual(Array(4).fill('pose_generation'));
  // The sign-in screen counts those that were sent.
  const stop = reportTasks();
  expect([...openOrders().getState().values()]).toEqual([2]);
  stop();
  // Until it has been sent, its card doesn't make it too.
  const refused = poseGenerationTasks([], 'domestic').tasks.filter((task) => isAt(task, 'failed'));
  expect(refused.map(isOrdered)).toEqual([true]);
  // The service may have refused it for a file that it has lost.
  const uploaded = vi.mocked(uploadFiles).mock.calls.map(([, [file]]) => file?.name);
  expect(uploaded.filter((name) => name === 'model')).toHaveLength(2);
});

test('what a restart has left unsent is cancelled once other settings are ordered for the same pictures', async () => {
  vi.mocked(uploadFiles).mockImplementation(
    async (_, [file]) => [{ url: `https://files.test/${file?.name}` }] as never,
  );
  fillTaskList();
  const inTurn = { ...settings, mode: 'sequence', avoidRepeatedPoses: false };
  const garments = [{ assetId: 'dress', name: 'dress', count: 7 }];
  await open({ ...draft, garments, settings: inTurn });
  void workspace.generate('/out');
  await vi.waitFor(() => expect(submitGeneration).toHaveBeenCalled());
  workspace.stop();
  await open({ ...draft, garments, settings: { ...inTurn, prompt: '影' } });
  const left = () => workspace.unsubmitted().map(({ details }) => details?.poseGarmentOutputNumber);
  expect(left()).toEqual(['5', '6', '7']);

  submitGeneration.mockRejectedValue(new ApiRequestError(402, { allowed: false, charged: false }));
  workspace.setAllGarmentCounts(6);
  // Another model's pictures are others.
  workspace.addLibraryAssets('model', [asset('other')]);
  await workspace.generate('/out');
  expect(left()).toEqual(['5', '6', '7']);
  workspace.addLibraryAssets('model', [asset('model')]);
  await workspace.generate('/out');
  submitGeneration.mockImplementation(never);
  expect(left()).toEqual(['7']);
});

test.each([
  [{ version: 1, person: model, pool, settings }, /^旧草稿首张图片/, model],
  [{ version: 2, people: [{ ...model, count: 2 }], pool, settings }, /^旧草稿首张图片/, model],
  [{ ...draft, model: { assetId: 'gone', name: '' } }, /^模特图片已从本地资产库移除/, null],
])('a draft of an earlier version or with a lost picture is mended (%#)', async (stored, notice, kept) => {
  await open(stored);
  expect(workspace.getState()).toMatchObject({ blocked: false, draft: { model: kept } });
  expect(message()).toMatch(notice);
});

test('an unreadable draft is never overwritten', async () => {
  const stored = { ...draft, version: 4 };
  await open(stored);
  workspace.setPosePool(pool);
  expect(message()).toBe('工作区草稿无法读取，请保留本地数据并联系支持');
  expect(storage.getItem(DRAFT_KEY)).toBe(JSON.stringify(stored));
});

test('a draft that could not be saved is saved with the next change', async () => {
  await open(draft);
  const full = vi.spyOn(storage, 'setItem').mockImplementation(() => {
    throw new Error('QuotaExceededError');
  });
  workspace.setGarmentCount('dress', 4);
  expect(message()).toMatch(/无法保存/);
  full.mockRestore();
  workspace.setGarmentCount('dress', 5);
  expect([message(), storage.getItem(DRAFT_KEY)]).toEqual(['', expect.stringContaining('"count":5')]);
});

test('without a stored round, the latest tasks back to the first repeated pose count as used', () => {
  const tasks = ['c', 'b', 'a', 'unbound', 'b'].map((name, day) =>
    aTask({ createdAt: `2026-01-0${day + 1}`, details: { poseGenerationPoseKey: `system:${name}` } }),
  );
  expect(recentCyclePoseKeys(tasks, pool)).toEqual(['system:a', 'system:b']);
});

test('the summary tells queued requests from those that wait for the user', () => {
  const unsent = { taskId: '', generationSubmissionState: 'unconfirmed' } as const;
  const sent = (['生成中', '生成中', '保存失败', '保存待核查', '结果待核查', '已完成'] as const).map(
    (status) => aTask({ page: 'pose_generation', taskId: 'image_1', status }),
  );
  const tasks = [aTask({ ...unsent, id: 'queued' }), aTask({ ...unsent, id: 'left' }), ...sent];
  expect(pendingSummary(tasks, ['queued'])).toBe(
    '1 个等待后台提交 · 1 个尚未提交 · 2 个任务正在处理 · 1 个待确认 · 1 个保存失败 · 1 个需人工核查',
  );
});

test('a form that was edited while its price was asked is not ordered', async () => {
  await open(draft);
  const shown = workspace.next();
  workspace.changeSettings({ prompt: '柔光' });
  await workspace.generate('/out', { shown });
  const refusal = { text: '内容已修改，未提交；请再次点击', reason: 'outdated' };
  expect(workspace.getState()).toMatchObject({ message: refusal, activity: 'idle' });
});
