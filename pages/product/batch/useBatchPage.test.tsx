// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { surroundings } from '../../base/surroundings';
import { wait } from '../../base/wait';
import { isUnsent } from '../../tasks/generation-v2/PendingImageRequest';
import { pageTasks, patchGenerationTask } from '../../tasks/records/generationTaskStore';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { aReceipt, imageCalls } from '../../tasks/testing/imageCalls';
import { normalizeTemplateRecord } from '../../templates/store/SavedTemplate';
import { writeSavedTemplates } from '../../templates/store/templateStore';
import { batchFileKey, withFiles } from './BatchForm';
import { type BatchPageState, useBatchPage } from './useBatchPage';

vi.mock('../../api/uploads/uploads', () => ({
  uploadFiles: async (_: unknown, files: File[]) => files.map(({ name }) => `https://files.example/${name}`),
}));

const session = { access_token: 't', actor_user_id: 1 };
let api: ReturnType<typeof imageCalls>;
let page: BatchPageState;
let videos: BatchPageState;
let root: Root;
const options = () => ({ businessMode: 'domestic', apiClient: api as never, session }) as const;
function Page() {
  page = useBatchPage(options());
  return null;
}
function VideoPage() {
  videos = useBatchPage({ ...options(), fixedTaskType: 'video' });
  return null;
}

const pass = (milliseconds: number) =>
  act(async () => void (await vi.advanceTimersByTimeAsync(milliseconds)));
const use = (step: () => unknown) => act(async () => void (await step()));
const photos = (...names: string[]) =>
  names.map((name) => new File([name], `${name}.png`, { lastModified: 1 }));
const choose = (files: File[]) => use(() => page.changeMaterials((form) => withFiles(form, files)));
const addScenes = (...names: string[]) =>
  use(() =>
    page.changeMaterials((form) => ({ ...form, shared: { sceneFiles: photos(...names), modelFiles: [] } })),
  );

const aTemplate = (id: string) =>
  normalizeTemplateRecord({
    id,
    name: id,
    workspace: '详情页生成',
    group: 'detail',
    payload: { prompt_1: id },
  });
const saveTemplates = (...names: string[]) =>
  use(() => writeSavedTemplates(names.flatMap((name) => aTemplate(name) ?? [])));

async function openPage() {
  root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Page />));
  await pass(100);
}

async function restart() {
  await act(async () => root.unmount());
  openTestPage(surroundings.storage);
  beginAccountScope(session);
  await openPage();
}

beforeEach(async () => {
  vi.useFakeTimers();
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  openTestPage();
  beginAccountScope(session);
  fakeSaving();
  api = imageCalls(capabilities);
  await openPage();
  await use(() => page.changeImageModel('image_gpt_2_5'));
  await use(() => page.changeDraft({ outputDir: '/out' }));
});
afterEach(async () => {
  await act(async () => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the next photos, chosen while ten are being sent, stop none and can be ordered at once', async () => {
  const accept = api.submitGenerationV2.getMockImplementation();
  api.submitGenerationV2.mockImplementation(async (body, beforeSend) => {
    const reply = await accept?.(body, beforeSend);
    await wait(2_000);
    return reply as never;
  });
  await choose(photos(...'0123456789'));
  await use(() => void page.start());
  await pass(1_000);
  expect(api.submitGenerationV2.mock.calls.length).toBeLessThan(10);
  await choose(photos('9', 'next'));
  await pass(10_000);
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(10);
  expect(page.message.text).toBe('本次只生成 1 条线路，其余 1 条不重复生成');
  await use(() => void page.start());
  await pass(5_000);
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(11);
});

test('an order of detail pages goes on while the page shows videos', async () => {
  api.quoteGenerationV2.mockImplementation(async () => {
    await wait(1_000);
    return { estimated_points: 1 } as never;
  });
  await choose(photos('杯', '壶'));
  await use(() => void page.start());
  await use(() => page.changeKind('video'));
  await use(() => page.changeDraft({ videoScripts: ['镜头环绕商品'] }));
  expect(page).toMatchObject({ isBusy: false, pending: [] });
  await pass(10_000);
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(2);
  const asked = api.queryTask.mock.calls.length;
  await pass(10_000);
  expect(api.queryTask.mock.calls.length).toBeGreaterThan(asked);
});

test('a folder that is chosen while a press asks for its price stays, and is for the next order', async () => {
  await use(() => page.changeImageModel('image_gpt'));
  await choose(photos('杯'));
  const { start } = page;
  await use(() => page.changeDraft({ outputDir: '/next' }));
  await use(() => start());
  expect(page).toMatchObject({ form: { draft: { outputDir: '/next' } }, saveFolder: '' });
  expect(pageTasks('batch', 'domestic').map(({ outputDir }) => outputDir)).toEqual(['/out']);
});

test('each kind keeps its photos while the page shows the other', async () => {
  await choose(photos('杯', '壶'));
  await addScenes('海');
  const { files, shared } = page.form;
  await use(() => page.changeKind('video'));
  expect(page.form.files).toEqual([]);
  await use(() => page.changeKind('detail'));
  expect(page.form).toMatchObject({ files, shared });
});

test('after a restart, lines that were never sent are continued without their photos', async () => {
  api.quoteGenerationV2.mockRejectedValue(new ApiRequestError(503, {}));
  await choose(photos('杯', '壶'));
  await use(() => void page.start());
  await pass(3_000);
  api.quoteGenerationV2.mockResolvedValue({ estimated_points: 1 } as never);
  await restart();
  await use(() => page.changeKind('video'));
  expect(page).toMatchObject({ startLabel: '开始批量生成', pending: [], missing: { field: 'photos' } });
  await use(() => page.changeKind('detail'));
  expect(page).toMatchObject({ startLabel: '继续生成', obstacle: '', table: { rows: [{}, {}] } });
  await use(() => void page.start());
  await pass(3_000);
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(2);
  expect(page.startLabel).toBe('开始批量生成');
});

test('a line that was never sent is not continued once it was ordered with another scene', async () => {
  api.quoteGenerationV2.mockRejectedValue(new ApiRequestError(503, {}));
  await choose(photos('杯', '壶'));
  await addScenes('海');
  await use(() => void page.start());
  await pass(3_000);
  expect(page.pending).toHaveLength(2);
  api.quoteGenerationV2.mockResolvedValue({ estimated_points: 1 } as never);
  await choose(photos('杯'));
  await addScenes('山');
  await use(() => void page.start());
  await pass(10_000);
  await restart();
  expect(page.pending.filter(isUnsent)).toMatchObject([{ title: expect.stringContaining('壶') }]);
});

test.each<[string, () => Promise<unknown>]>([
  ['Vessa 3.5 in 4K', () => use(() => page.changeDraft({ imageResolution: '4K', imageRatio: '16:9' }))],
  ['another model without templates', () => use(() => page.changeImageModel('image_nanoBanana2'))],
])('after a restart, photos come back with the settings of their order: %s', async (_, change) => {
  const refuse = async () => Promise.reject(new ApiRequestError(402, { detail: '余额不足' }));
  const submitGeneration = vi.fn(async () => ({ task_id: 'd1', status: 'running' }));
  submitGeneration.mockImplementationOnce(refuse);
  Object.assign(api, { submitGeneration });
  api.quoteGenerationV2.mockImplementationOnce(refuse);
  await change();
  await choose(photos('杯', '壶'));
  await use(() => void page.start());
  await pass(5_000);
  const { imageModel, imageResolution } = page.form.draft;
  await restart();
  await choose(photos('壶', '杯', '盘'));
  expect(page.form.draft).toMatchObject({ imageModel, imageResolution });
  expect(page).toMatchObject({
    offer: { text: '已恢复上次的设置' },
    message: { text: '本次只生成 2 条线路，其余 1 条不重复生成' },
  });
});

test('after a restart, each of two orders gets its own settings back', async () => {
  const orders = { '16:9': photos('杯', '壶'), '9:16': photos('灯', '盘') };
  const refuse = async () => Promise.reject(new ApiRequestError(402, { detail: '余额不足' }));
  for (const [imageRatio, files] of Object.entries(orders)) {
    api.quoteGenerationV2.mockImplementationOnce(refuse);
    await use(() => page.changeDraft({ imageRatio }));
    await choose(files);
    await use(() => void page.start());
    await pass(5_000);
  }
  await restart();
  for (const [imageRatio, files] of Object.entries(orders)) {
    await choose(files);
    expect(page.form.draft).toMatchObject({ imageRatio });
    expect(page.message.text).toBe('本次只生成 1 条线路，其余 1 条不重复生成');
    await use(() => void page.start());
    await pass(5_000);
  }
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(4);
});

test('the photos of an unfinished order bring its ratio back when only its model was chosen, and only once', async () => {
  await use(() => page.changeDraft({ imageRatio: '16:9' }));
  const [cup, other] = photos('杯', '壶') as [File, File];
  await choose([cup, other]);
  await use(() => void page.start());
  await pass(5_000);
  await restart();
  await use(() => page.changeImageModel('image_gpt_2_5'));
  expect(page.form.draft.imageRatio).toBe('3:4');
  await choose([cup, other]);
  expect(page.form.draft.imageRatio).toBe('16:9');
  await use(() => page.changeDraft({ imageRatio: '3:4' }));
  await use(() => page.removePhoto(other));
  expect(page.form.draft.imageRatio).toBe('3:4');
});

test('what was changed since an order stays when one of its photos is chosen again', async () => {
  await use(() => page.changeDraft({ imageRatio: '16:9', imageResolution: '4K' }));
  api.quoteGenerationV2.mockImplementationOnce(async () => Promise.reject(new ApiRequestError(402, {})));
  await choose(photos('杯', '壶'));
  await use(() => void page.start());
  await pass(5_000);
  await use(() => page.changeDraft({ imageResolution: '1K' }));
  await choose(photos('杯'));
  expect(page.form.draft).toMatchObject({ imageRatio: '16:9', imageResolution: '1K' });
});

test('after a restart, the photos of videos and scenes bring back what was typed and chosen for them', async () => {
  const submitGeneration = vi.fn(async () => Promise.reject(new ApiRequestError(402, {})));
  const models = [{ model_id: 'video_google_omni', available: true }];
  const accepted = { task_id: 'd1', status: 'running' } as never;
  Object.assign(api, { submitGeneration, fetchVideoCapabilities: async () => ({ models }) });
  await use(() => page.changeImageModel('image_nanoBanana2'));
  await choose(photos('杯', '壶'));
  await addScenes('海');
  submitGeneration.mockResolvedValueOnce(accepted);
  await use(() => void page.start());
  await pass(3_000);
  await use(() => page.changeKind('video'));
  await use(() => page.changeDraft({ videoDuration: '4', videoScripts: ['环绕', '拉近'] }));
  await choose(photos('杯'));
  submitGeneration.mockResolvedValueOnce(accepted);
  await use(() => void page.start());
  await pass(3_000);
  await restart();
  await choose(photos('杯', '壶'));
  expect(page.form.draft.imageModel).toBe('image_nanoBanana2');
  expect(page.message.text).toBe('辅助素材需要重新添加');
  await addScenes('海');
  expect(page.message.text).toBe('本次只生成 1 条线路，其余 1 条不重复生成');
  await use(() => page.changeKind('video'));
  expect(page.offer).toBeUndefined();
  await choose(photos('杯'));
  expect(page.form.draft).toMatchObject({ videoDuration: '4', videoScripts: ['环绕', '拉近'] });
  expect(page.message.text).toContain('本次只生成 1 条线路，其余 1 条不重复生成');
});

test('after a restart, a photo asks for its scene until it was ordered without it, and still knows how it was ordered with it', async () => {
  const order = async (imageRatio: string) => {
    await use(() => page.changeDraft({ imageRatio, outputDir: '/out' }));
    await use(() => void page.start());
    await pass(5_000);
  };
  await choose(photos('杯'));
  await addScenes('海');
  await order('16:9');
  await restart();
  await choose(photos('杯'));
  expect(page.message.text).toBe('辅助素材需要重新添加');
  await order('16:9');
  expect(page.message.text).toBe('');
  await order('9:16');
  await restart();
  await choose(photos('杯'));
  await addScenes('海');
  expect(page.form.draft).toMatchObject({ imageRatio: '16:9' });
});

test('after a restart, scenes that were matched to a photo are asked for, and known in any order', async () => {
  const [cup, pot] = photos('杯', '壶') as [File, File];
  await choose([cup, pot]);
  await use(() => page.changeDraft({ matchMode: 'exact' }));
  const binding = { sceneFiles: photos('海', '山'), modelFiles: [] };
  await use(() =>
    page.changeMaterials((form) => ({ ...form, bindings: { [batchFileKey(cup, 0)]: binding } })),
  );
  await use(() => void page.start());
  await pass(5_000);
  await restart();
  // One that had none is known, and hides nothing of the others.
  await choose([cup, pot]);
  expect(page.message.text).toContain('辅助素材需要重新添加');
  await choose([cup]);
  expect(page).toMatchObject({ message: { text: '辅助素材需要重新添加' }, obstacle: '' });
  await addScenes('山', '海');
  expect(page).toMatchObject({ message: { text: '' }, obstacle: '这些线路正在处理，结果会自动更新' });
});

/** The points last for the first of them. */
async function orderOneOfTwoVideos() {
  const submitGeneration = vi.fn(async () => Promise.reject(new ApiRequestError(402, {})));
  const models = [{ model_id: 'video_google_omni', available: true }];
  Object.assign(api, { submitGeneration, fetchVideoCapabilities: async () => ({ models }) });
  await use(() => page.changeKind('video'));
  await use(() => page.changeDraft({ videoScripts: ['环绕', '拉近'] }));
  await choose(photos('杯'));
  submitGeneration.mockResolvedValueOnce({ task_id: 'd1', status: 'running' } as never);
  await use(() => void page.start());
  await pass(3_000);
}

test('an order that was stored without a setting had its first value', async () => {
  await orderOneOfTwoVideos();
  const { storage } = surroundings;
  const key = 'orvx.forms.presses.v1:domestic:batch:account:actor-1';
  storage.setItem(key, (storage.getItem(key) ?? '').replace('"videoResolution":"720P",', ''));
  await restart();
  await use(() => page.changeKind('video'));
  await use(() => page.changeDraft({ videoResolution: '1080P' }));
  await choose(photos('杯'));
  await use(() => page.offer?.accept());
  expect(page.form.draft).toMatchObject({ videoResolution: '720P', videoScripts: ['环绕', '拉近'] });
  expect(page.message.text).toContain('本次只生成 1 条线路，其余 1 条不重复生成');
});

test('after a restart, the page for videos alone brings its order back, also after the other page did', async () => {
  const submitGeneration = vi.fn(async () => Promise.reject(new ApiRequestError(402, {})));
  const models = [{ model_id: 'video_google_omni', available: true }];
  Object.assign(api, { submitGeneration, fetchVideoCapabilities: async () => ({ models }) });
  await use(() => page.changeKind('video'));
  for (const [name, videoDuration] of Object.entries({ 杯: '4', 灯: '8' })) {
    await use(() => page.changeDraft({ videoDuration, videoScripts: ['环绕', '拉近'] }));
    await choose(photos(name));
    submitGeneration.mockResolvedValueOnce({ task_id: name, status: 'running' } as never);
    await use(() => void page.start());
    await pass(3_000);
  }
  await restart();
  const other = createRoot(document.createElement('div'));
  await act(async () => other.render(<VideoPage />));
  await use(() => page.changeKind('video'));
  await choose(photos('杯'));
  expect(page.form.draft.videoDuration).toBe('4');
  await use(() => videos.changeMaterials((form) => withFiles(form, photos('灯'))));
  expect(videos.form.draft.videoDuration).toBe('8');
  await act(async () => other.unmount());
});

test('templates that arrive after a press do not make the same photos a new order', async () => {
  const submitDetailGeneration = vi.fn(async () => ({ task_id: 'd1', status: 'running' }));
  Object.assign(api, { submitDetailGeneration });
  await use(() => page.changeImageModel('image_gpt'));
  await choose(photos('杯'));
  await use(() => void page.start());
  await pass(3_000);
  await saveTemplates('夏');
  expect(page.templates).toMatchObject({ all: [{ name: '夏' }], ticked: [] });
  await use(() => void page.start());
  await pass(3_000);
  expect(submitDetailGeneration).toHaveBeenCalledTimes(1);
  // The next order begins with an empty form.
  await choose([]);
  await saveTemplates('冬');
  expect(page.templates.ticked).toMatchObject([{ name: '冬' }]);
});

test('who has unticked all templates gets none of them back when another one arrives', async () => {
  await saveTemplates('春');
  expect(page.templates.ticked).toMatchObject([{ name: '春' }]);
  await use(() => page.templates.tick(page.templates.all[0]?.clientTemplateId ?? '', false));
  await saveTemplates('春', '夏');
  expect(page.templates).toMatchObject({ all: [{}, {}], ticked: [] });
});

test('the ticked templates outlast a look at the videos, and come back with the photos after a restart', async () => {
  const submitDetailGeneration = vi.fn(async () => Promise.reject(new ApiRequestError(402, {})));
  submitDetailGeneration.mockResolvedValueOnce({ task_id: 'd1', status: 'running' } as never);
  Object.assign(api, { submitDetailGeneration });
  await saveTemplates('春', '夏');
  await use(() => page.changeImageModel('image_gpt'));
  await use(() => page.templates.tick(page.templates.all[0]?.clientTemplateId ?? '', false));
  const { ticked } = page.templates;
  await choose(photos('杯', '壶'));
  await use(() => void page.start());
  await pass(3_000);
  await use(() => page.changeKind('video'));
  await use(() => page.changeKind('detail'));
  expect(page.templates.ticked).toEqual(ticked);
  await restart();
  expect(page.templates.ticked).toHaveLength(2);
  await choose(photos('杯', '壶'));
  expect(page.templates.ticked).toEqual(ticked);
  await use(() => page.offer?.accept());
  expect(page.templates.ticked).toHaveLength(2);
});

test('a press for further templates leaves the others to their earlier order', async () => {
  const submitGeneration = vi.fn(async () => Promise.reject(new ApiRequestError(402, {})));
  Object.assign(api, { submitGeneration });
  const accepted = (task_id: string) =>
    submitGeneration.mockResolvedValueOnce({ task_id, status: 'running' } as never);
  await saveTemplates('春', '夏', '秋');
  await use(() => page.changeImageModel('image_nanoBanana2'));
  const ids = page.templates.all.map(({ clientTemplateId }) => clientTemplateId);
  await use(() => page.templates.choose(ids.slice(0, 2)));
  await choose(photos('杯'));
  accepted('d1');
  await use(() => void page.start());
  await pass(5_000);
  await use(() => page.templates.choose(ids.slice(2)));
  accepted('d2');
  await use(() => void page.start());
  await pass(5_000);
  const further = pageTasks('batch', 'domestic').find(({ taskId }) => taskId === 'd2');
  await use(() => patchGenerationTask(further?.id ?? '', { status: '已完成' }));
  await pass(1_000);
  await restart();
  await choose(photos('杯'));
  expect([page.form.draft.imageModel, page.templates.ids, page.message.text]).toEqual([
    'image_nanoBanana2',
    ids.slice(0, 2),
    '本次只生成 1 条线路，其余 1 条不重复生成',
  ]);
});

test('after a new sign-in, what was typed is there, and not what an order has brought back', async () => {
  const scripts = () => page.form.draft.videoScripts;
  await orderOneOfTwoVideos();
  await restart();
  await use(() => page.changeKind('video'));
  await use(() => page.changeDraft({ videoScripts: ['倒水'] }));
  await choose(photos('杯'));
  await use(() => page.offer?.accept());
  expect(scripts()).toEqual(['环绕', '拉近']);
  await use(() => page.changeKind('detail'));
  await use(() => page.changeKind('video'));
  expect(scripts()).toEqual(['环绕', '拉近']);
  await act(async () => root.unmount());
  beginAccountScope(session);
  await openPage();
  await use(() => page.changeKind('video'));
  expect(scripts()).toEqual(['倒水']);
});

test('a click that goes on when the pictures are finished orders none, which is no error', async () => {
  const submitDetailGeneration = vi.fn(async () => ({ task_id: 'd1', status: 'running' }));
  Object.assign(api, { submitDetailGeneration });
  await use(() => page.changeImageModel('image_gpt'));
  await choose(photos('杯'));
  await use(() => void page.start());
  await pass(5_000);
  const [task] = pageTasks('batch', 'domestic');
  await use(() => patchGenerationTask(task?.id ?? '', { status: '已完成', updatedAt: isoNow() }));
  await use(() => void page.start());
  await pass(1_000);
  expect(page.message).toMatchObject({
    text: '线路刚刚生成完成；再次生成会重新扣点，请停 3 秒再点',
    tone: 'warning',
  });
  expect(submitDetailGeneration).toHaveBeenCalledTimes(1);
  await pass(10_000);
  expect(page.message).toEqual({ text: '线路已生成过，再次生成会重新扣点', tone: 'neutral' });
});

test('when none of the lines is made, the page says why, as its rows do', async () => {
  const end = { status: 'failed', terminal: true, charged_points: 0, data: { status: 3 } };
  api.queryTask.mockImplementation(async (taskId) => aReceipt(taskId.slice(3), end));
  await choose(photos('杯', '壶'));
  await use(() => void page.start());
  await pass(10_000);
  expect(page).toMatchObject({ isBusy: false, message: { text: '生成失败', tone: 'error' } });

  const refuse = vi.fn().mockRejectedValue(new ApiRequestError(402, { detail: '余额不足' }));
  Object.assign(api, { submitDetailGeneration: refuse });
  await use(() => page.changeImageModel('image_gpt'));
  await use(() => void page.start());
  await pass(3_000);
  const row = { status: '生成失败', reason: 'points' };
  expect(page).toMatchObject({ message: { reason: 'points' }, table: { rows: [row, row] } });
});

test('the video batch can be started once the service names its models again', async () => {
  const models = [{ model_id: 'video_google_omni', available: true }];
  const fetchVideoCapabilities = vi
    .fn()
    .mockRejectedValueOnce(new ApiRequestError(503, {}))
    .mockResolvedValue({ models });
  Object.assign(api, { fetchVideoCapabilities });
  await use(() => page.changeKind('video'));
  expect(page.obstacle).toBe('无法读取视频模型状态，请稍后重试。');
  await pass(10_000);
  expect(page.obstacle).toBe('');
  await pass(600_000);
  expect(fetchVideoCapabilities).toHaveBeenCalledTimes(2);
});
