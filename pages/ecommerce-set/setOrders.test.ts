import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { submissionItems } from '../../contracts/ecommerce-set/setReferences';
import { transportError } from '../../contracts/errors/transportError';
import type { GenerationV2Body } from '../../contracts/generation-v2/buildGenerationV2Body';
import type { EcommerceSetItem } from '../../contracts/legacy/ecommerceSetEntries';
import capabilities from '../../service/capabilities/generation-v2.json';
import type { ApiClient } from '../api/ApiClient';
import { memoryStorage, openTestPage } from '../api/testing/openTestPage';
import { beginAccountScope } from '../base/accountScope';
import { wait } from '../base/wait';
import { byAge } from '../tasks/records/byAge';
import type { GenerationTask } from '../tasks/records/GenerationTask';
import { patchGenerationTask } from '../tasks/records/generationTaskStore';
import { requestKey } from '../tasks/records/requestKey';
import { aTask } from '../tasks/testing/aTask';
import { aLookup, aReceipt, aResult, imageCalls } from '../tasks/testing/imageCalls';
import { changeSetCount, changeSetMode, changeSetModel, editSetItem } from './form/formActions';
import { removeReference, setReferenceRole, uploadSetReferences } from './form/referenceActions';
import { generateSet } from './generation/generateSet';
import { redoSetImage, rowPromptOf } from './generation/redoSetImage';
import { setImageRequest } from './generation/setImageRequest';
import { removeSetRecord, restoreSetRecord, showSet } from './records/followSetRecords';
import { parentIdOf, SET_PAGE, setEntries } from './records/setRecords';
import { startSetAnalysis } from './requests/startSetAnalysis';
import { startSetDesigner } from './startSetDesigner';
import { SetDesigner } from './state/SetDesigner';
import { planSet, setImageKeys } from './state/setDraft';
import { isRowMade, leftRequests, setFormStatus } from './state/setFormStatus';

// A photo that is uploaded again gets another id and address.
vi.mock('../api/uploads/uploadAssetFile', () => ({
  uploadAssetFile: async (_api: unknown, { name }: File) => {
    const id = `${Math.random()}-${name}`;
    return { asset_id: id, url: `https://files.test/${id}` };
  },
}));

let storage: ReturnType<typeof memoryStorage>;
beforeEach(() => {
  vi.useFakeTimers();
  storage = memoryStorage(new Map([['orvx.default.output.root.v1', '/out']]));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);
const photo = (name = 'cup.jpg') => [new File(['x'], name, { lastModified: 1 })];

function openPage(api: object) {
  vi.stubGlobal('orvanta', {
    fileUrls: async (paths: string[]) => paths.map((path) => `orvx-local://${path}`),
    saveGeneratedImages: async ({ images }: { images: string[] }) => ({
      results: images.map((_image, index) => ({ index, ok: true, path: `/out/${index}`, error: '' })),
    }),
  });
  openTestPage(storage);
  beginAccountScope({ actor_user_id: 7 });
  const designer = new SetDesigner({
    apiClient: api as ApiClient,
    session: { access_token: 'token', actor_user_id: 7 },
    businessMode: 'domestic',
  });
  return Object.assign(designer, { close: startSetDesigner(designer) });
}

/** A service that takes two seconds for each answer. `ends` says how an image ends; by default it is made. */
function service(ends: (prompt: string) => 'made' | 'failed' | 'running' = () => 'made') {
  const sent: string[] = [];
  const calls = imageCalls(capabilities);
  const accept = calls.submitGenerationV2.getMockImplementation();
  const prompts = new Map<string, string>();
  const failed = { status: 'failed', terminal: true, charged_points: 0 };
  const outputs = { data: { status: 3, outputs: [{ index: 0, status: 'failed' }] } };
  calls.submitGenerationV2.mockImplementation(async (order, beforeSend) => {
    const reply = await accept?.(order, beforeSend);
    const { client_request_id: id, prompt = '' } = order as GenerationV2Body;
    sent.push(prompt);
    prompts.set(`v2_${id}`, prompt);
    await wait(2000);
    return reply as never;
  });
  calls.queryTask.mockImplementation(async (taskId: string) => {
    const end = ends(prompts.get(taskId) ?? '');
    const id = taskId.slice('v2_'.length);
    if (end === 'made') return aResult(id);
    return end === 'running' ? aReceipt(id) : aReceipt(id, { ...failed, ...outputs });
  });
  const api = Object.assign(calls, {
    getEcommerceSetCapabilities: async () => ({}),
    fetchUploadConfig: async () => ({}),
  });
  return { api, sent };
}

async function fillIn(designer: SetDesigner, count = 4): Promise<void> {
  await seconds(1);
  await uploadSetReferences(designer, photo());
  changeSetModel(designer, 'image_gpt_2_5');
  changeSetCount(designer, count);
  for (let index = 1; index <= count; index += 1) editSetItem(designer, index, `画面 ${index}`);
}

test('a photo that is added while the set is being sent stops nothing', async () => {
  const { api, sent } = service();
  const designer = openPage(api);
  await fillIn(designer, 6);
  void generateSet(designer);
  await seconds(1);
  await uploadSetReferences(designer, photo('next.jpg'), 'reference');
  await seconds(60);
  expect(sent).toHaveLength(6);
});

test('a set that was edited while its price was asked is not ordered', async () => {
  const { api, sent } = service();
  const designer = openPage(api);
  await fillIn(designer);
  void generateSet(designer);
  await seconds(60);
  editSetItem(designer, 1, '新画面');
  const { asked } = setFormStatus(designer.state);
  editSetItem(designer, 1, '新画面，还在写');
  void generateSet(designer, undefined, asked);
  await seconds(60);
  const { statusLine, phase } = designer.state;
  // Not beside the "成功" of the first order.
  expect([statusLine, phase]).toEqual(['内容已修改，未提交；请再次点击', 'idle']);
  expect(sent).toHaveLength(4);
});

test('after a restart, the running set is shown and the same photo does not order it again', async () => {
  const { api, sent } = service(() => 'running');
  const first = openPage(api);
  await fillIn(first);
  void generateSet(first);
  await seconds(30);
  first.close();
  const designer = openPage(api);
  await seconds(30);
  await uploadSetReferences(designer, photo());
  expect(designer.state.statusLine).toContain('生成中');
  // Vessa 3.5 makes no use of the format.
  designer.edit({ format: 'png' });
  expect(setFormStatus(designer.state).canGenerate).toBe(false);
  await generateSet(designer);
  expect(sent).toHaveLength(4);
});

test('after a restart, photos have their roles again, which some models are told', async () => {
  const { api } = service();
  const first = openPage(api);
  await fillIn(first);
  changeSetModel(first, 'image_nanoBanana2');
  await seconds(1);
  await uploadSetReferences(first, photo('room.jpg'), 'reference');
  setReferenceRole(first, first.state.references[1]?.id ?? '', 'scene');
  editSetItem(first, 1, '放在 @图片2 里');
  const keys = setImageKeys(first.state);
  first.close();
  const designer = openPage(api);
  const { statusLine } = designer.state;
  await uploadSetReferences(designer, [...photo(), ...photo('room.jpg')], 'reference');
  expect(setImageKeys(designer.state)).toEqual(keys);
  // What asked for the photos has gone.
  expect([statusLine, designer.state.statusLine]).toEqual([expect.stringContaining('请重新上传'), '']);
});

test('the button orders the one image that failed, which joins its set', async () => {
  const { api, sent } = service((prompt) => (prompt === '画面 2' && sent.length <= 4 ? 'failed' : 'made'));
  const designer = openPage(api);
  await fillIn(designer);
  void generateSet(designer);
  await seconds(60);
  expect(setFormStatus(designer.state).orderNote).toBe('本次只生成 1 张，其余 3 张不重复生成');
  const set = designer.state.currentSetId;
  void generateSet(designer);
  await seconds(60);
  expect(sent.slice(4)).toEqual(['画面 2']);
  expect(designer.state).toMatchObject({ currentSetId: set, phase: 'all_success' });
});

test('the button of an edited row orders what the main button would, and both know that it is made', async () => {
  const { api, sent } = service();
  const designer = openPage(api);
  await fillIn(designer);
  void generateSet(designer);
  await seconds(60);
  const set = designer.state.currentSetId;
  editSetItem(designer, 2, '新画面');
  changeSetCount(designer, 5);
  expect([1, 2].map((index) => rowPromptOf(designer.state, index))).toEqual(['same', 'new']);
  changeSetMode(designer, 'main_image_set');
  editSetItem(designer, 2, '主图');
  // The button beside the image still pays for its old prompt.
  expect(rowPromptOf(designer.state, 2)).toBe('other');
  changeSetMode(designer, 'detail_page_set');
  void generateSet(designer, 2);
  void generateSet(designer, 2);
  await seconds(60);
  expect(sent.slice(4)).toEqual(['新画面']);
  expect(rowPromptOf(designer.state, 2)).toBe('same');
  expect(planSet(designer.state).pictures.map(({ repeating }) => repeating)).toEqual([
    ...Array(4).fill('made'),
    'anew',
  ]);
  expect(designer.state).toMatchObject({ currentSetId: set, phase: 'all_success' });
  // The edit is undone: the first picture is there too.
  editSetItem(designer, 2, '画面 2');
  expect([rowPromptOf(designer.state, 2), isRowMade(designer.state, 2)]).toEqual(['new', true]);
});

test('after a restart, a complete set is shown again', async () => {
  const { api } = service();
  const first = openPage(api);
  await fillIn(first, 2);
  await uploadSetReferences(first, [...photo('a.jpg'), ...photo('b.jpg')], 'reference');
  editSetItem(first, 2, '@图片3 旁的 @图片1');
  void generateSet(first);
  await seconds(60);
  const { results } = first.state;
  first.close();
  const designer = openPage(api);
  expect(designer.state).toMatchObject({ phase: 'all_success', statusLine: '全部生成完成', results });
  expect([1, 2].map((index) => rowPromptOf(designer.state, index))).toEqual(['same', 'same']);
});

test('the button beside an image says when the form would make another one', async () => {
  const designer = openPage(service().api);
  await fillIn(designer, 1);
  void generateSet(designer);
  await seconds(60);
  const { state } = designer;
  const withForm = (changes: Partial<typeof state>) => rowPromptOf({ ...state, ...changes }, 1);
  // Vessa 3.5 makes no use of the format, and a restart takes the photos.
  expect([withForm({ format: 'png' }), withForm({ references: [] })]).toEqual(['same', 'same']);
  expect([withForm({ ratio: '1:1' }), withForm({ references: [], ratio: '1:1' })]).toEqual([
    'settings',
    'settings',
  ]);
  removeReference(designer, state.references[0]?.id ?? '');
  await uploadSetReferences(designer, photo('backpack.jpg'));
  expect(rowPromptOf(designer.state, 1)).toBe('settings');
});

test.each(['image_gpt', 'image_gpt_2_5'] as const)(
  'with %s, an image stays known as made when a photo is deleted that it has not used',
  async (model) => {
    const designer = openPage(service().api);
    await fillIn(designer, 1);
    changeSetModel(designer, model);
    await uploadSetReferences(designer, [...photo('a.jpg'), ...photo('b.jpg')], 'reference');
    editSetItem(designer, 1, '@图片3 旁的 @图片1');
    const keys = setImageKeys(designer.state);
    // Earlier versions named it by a prompt that counts all photos.
    const { state } = designer;
    const order = {
      ...state,
      references: state.references.map((each) => ({ ...each, asset_id: undefined, url: each.file })),
    };
    const [item] = submissionItems(state);
    const pictureKey = requestKey((id) => setImageRequest(order, item as EcommerceSetItem, id));
    const record = aTask({ page: SET_PAGE, details: { pictureKey } });
    expect(setImageKeys({ ...state, records: [record] })).toEqual([pictureKey]);

    removeReference(designer, state.references[1]?.id ?? '');
    expect(designer.state.items[0]?.prompt).toBe('@图片2 旁的 @图片1');
    expect(setImageKeys(designer.state)).toEqual(keys);
  },
);

test('the images of the next product join no earlier set', async () => {
  const { api } = service();
  const designer = openPage(api);
  await fillIn(designer);
  void generateSet(designer);
  await seconds(60);
  editSetItem(designer, 2, '背包');
  expect(rowPromptOf(designer.state, 2)).toBe('new');
  removeReference(designer, designer.state.references[0]?.id ?? '');
  await uploadSetReferences(designer, photo('backpack.jpg'));
  expect(rowPromptOf(designer.state, 2)).toBe('other');
  void generateSet(designer);
  await seconds(60);
  const sets = setEntries(designer.state.records);
  expect(sets.map(({ details, resultImages }) => [details?.商品, resultImages?.length])).toEqual([
    ['backpack', 4],
    ['cup', 4],
  ]);
});

test('the button of an edited row whose order failed repeats that order, whichever record changed last', async () => {
  const { api, sent } = service();
  const designer = openPage(api);
  await fillIn(designer);
  void generateSet(designer);
  await seconds(60);
  const first = designer.state.records.find(({ taskId }) => taskId === designer.state.results[2]?.taskId);
  editSetItem(designer, 2, '新画面');
  api.submitGenerationV2.mockImplementationOnce(async (order, beforeSend) => {
    beforeSend?.(order as never);
    throw transportError('network_error');
  });
  api.lookupGenerationV2Request.mockImplementationOnce(async (id) => aLookup(id, 'rejected'));
  void generateSet(designer, 2);
  await seconds(60);
  expect(designer.state.results[2]).toMatchObject({ status: 'failed', url: expect.any(String) });
  patchGenerationTask(first?.id ?? '', { details: { ...first?.details, 保存目录: '/moved' } });
  void redoSetImage(designer, 2);
  await seconds(60);
  expect(sent.slice(4)).toEqual(['新画面']);
});

test('the form says what was pressed until it is sent, and after a restart continues the rest without a photo', async () => {
  const { api, sent } = service();
  const first = openPage(api);
  await fillIn(first, 12);
  void generateSet(first);
  while (sent.length < 5) await seconds(0.1);
  expect(setFormStatus(first.state)).toMatchObject({ askedCount: 12, orderNote: '', canGenerate: false });
  first.close();
  const before = sent.length;
  const designer = openPage(api);
  await seconds(10);
  expect(leftRequests(designer.state)).toHaveLength(12 - before);
  expect(setFormStatus(designer.state)).toMatchObject({ canGenerate: true, canContinueSet: true });
  void generateSet(designer);
  await seconds(60);
  expect([sent.length, new Set(sent).size]).toEqual([12, 12]);
  expect(setFormStatus(designer.state).canGenerate).toBe(false);
});

test('what was never sent is given up for a new order of the same images, and continued where the form says', async () => {
  const { api, sent } = service();
  const quote = api.quoteGenerationV2.getMockImplementation();
  const pressWithoutPrice = async (designer: SetDesigner) => {
    api.quoteGenerationV2.mockRejectedValue(new Error('offline'));
    void generateSet(designer);
    await seconds(60);
    api.quoteGenerationV2.mockImplementation(quote as never);
  };
  const first = openPage(api);
  await fillIn(first);
  await pressWithoutPrice(first);
  first.edit({ ratio: '3:4' });
  await pressWithoutPrice(first);
  editSetItem(first, 4, '新画面');
  await pressWithoutPrice(first);
  first.close();

  const designer = openPage(api);
  await seconds(5);
  const left = () => leftRequests(designer.state).map(({ details }) => details?.比例);
  expect(left()).toEqual(Array(4).fill('3:4'));
  // Without a photo, the press orders nothing else than the form shows.
  editSetItem(designer, 1, '改过');
  expect(left()).toHaveLength(3);
  designer.edit({ ratio: '1:1' });
  expect([left(), setFormStatus(designer.state).canGenerate]).toEqual([[], false]);
  editSetItem(designer, 1, '画面 1');
  designer.edit({ ratio: '3:4', outputDir: '/other' });
  void generateSet(designer);
  await seconds(60);
  expect(sent.toSorted()).toEqual(['新画面', '画面 1', '画面 2', '画面 3']);
  const made = designer.state.records.filter(({ outputDir }) => outputDir === '/other');
  expect([made.length, new Set(made.map(parentIdOf)).size]).toEqual([4, 1]);
});

test('clicks that go on when the images are finished call nothing failed', async () => {
  const { api, sent } = service();
  const designer = openPage(api);
  await fillIn(designer, 1);
  const press = async (order: () => Promise<void>) => {
    void order();
    do await seconds(0.1);
    while (designer.state.phase !== 'all_success');
    void order();
    await seconds(5);
  };
  await press(() => generateSet(designer));
  expect(designer.state).toMatchObject({
    phase: 'all_success',
    quoteFailure: { text: '图片刚刚生成完成；再次生成会重新扣点，请停 3 秒再点', tone: 'warning' },
  });
  await press(() => redoSetImage(designer, 1));
  expect(designer.state).toMatchObject({
    phase: 'all_success',
    statusLine: '这张图片刚刚重新生成过；要再生成一张，请停 3 秒再点',
  });
  expect(sent).toHaveLength(2);
  editSetItem(designer, 1, '新画面');
  expect(designer.state.quoteFailure.text).toBe('');
});

test('an image with a changed prompt shows how its new order goes, beside the picture that it has', async () => {
  let end: 'running' | 'failed' = 'running';
  const { api } = service((prompt) => (prompt === '新画面' ? end : 'made'));
  const designer = openPage(api);
  await fillIn(designer);
  void generateSet(designer);
  await seconds(60);
  const { url } = designer.state.results[2] ?? {};
  editSetItem(designer, 2, '新画面');
  void generateSet(designer);
  await seconds(10);
  expect(designer.state).toMatchObject({
    phase: 'generating',
    statusLine: '生成中，已完成 3/4 张',
    results: { 2: { status: 'running', url } },
  });
  end = 'failed';
  await seconds(60);
  expect(designer.state).toMatchObject({
    phase: 'partial_success',
    statusLine: '1 张失败，成功图片已保留',
    results: { 2: { status: 'failed', url } },
  });
  // The answer to the next press isn't read as its outcome.
  void generateSet(designer, undefined, '');
  expect(designer.state.phase).toBe('idle');
});

test('why all images of a set failed is said once, and no longer after they were made', async () => {
  const { api, sent } = service(() => (sent.length <= 1 ? 'failed' : 'made'));
  const designer = openPage(api);
  await fillIn(designer, 1);
  void generateSet(designer);
  await seconds(60);
  expect(designer.state).toMatchObject({ statusLine: '生成失败，未扣点', quoteFailure: { text: '' } });
  void redoSetImage(designer, 1);
  await seconds(60);
  expect(designer.state).toMatchObject({ phase: 'all_success', quoteFailure: { text: '' } });
});

test('a lost reply to a redo is spoken of until the new image is there', async () => {
  const { api } = service();
  const designer = openPage(api);
  await fillIn(designer, 2);
  void generateSet(designer);
  await seconds(60);
  api.submitGenerationV2.mockImplementationOnce(async (order, beforeSend) => {
    beforeSend?.(order as never);
    throw transportError('network_error');
  });
  void redoSetImage(designer, 1);
  await seconds(5);
  expect(designer.state.statusLine).toContain('请勿重复提交');
  const redo = designer.state.records.find(({ details }) => details?.replaySourceTaskId);
  const found = { taskId: 'v2_redo', generationSubmissionState: undefined, status: '已完成' } as const;
  patchGenerationTask(redo?.id ?? '', found);
  expect(designer.state.statusLine).toBe('全部生成完成');
});

test('a set keeps the image of a redo that was taken off the history', async () => {
  const { api } = service((prompt) => (prompt === '画面 2' ? 'failed' : 'made'));
  const designer = openPage(api);
  await fillIn(designer, 2);
  void generateSet(designer);
  await seconds(60);
  const set = designer.state.currentSetId;
  const newestEntry = () => setEntries(designer.state.records).toSorted(byAge)[0] as GenerationTask;
  void redoSetImage(designer, 2);
  await seconds(60);
  // The redo that failed is itself made again.
  restoreSetRecord(designer, newestEntry());
  api.queryTask.mockImplementation(async (taskId: string) => aResult(taskId.slice('v2_'.length)));
  void redoSetImage(designer, 2);
  await seconds(60);
  showSet(designer, set);
  const { url } = designer.state.results[2] ?? {};
  expect(url).toBeTruthy();
  removeSetRecord(designer, newestEntry().id);
  expect(setEntries(designer.state.records)).toHaveLength(2);
  expect(designer.state.results[2]?.url).toBe(url);
  // The next press would pay for both anew, not for this one as missing.
  expect(setFormStatus(designer.state).askedCount).toBe(2);
});

test('a deleted set leaves the page and its history, and comes back when one of its images is ordered again', async () => {
  const { api, sent } = service();
  const designer = openPage(api);
  await fillIn(designer);
  void generateSet(designer);
  await seconds(60);
  removeSetRecord(designer, designer.state.currentSetId);
  expect(setEntries(designer.state.records)).toEqual([]);
  expect(designer.state).toMatchObject({ currentSetId: '', results: {} });
  editSetItem(designer, 2, '新画面');
  void generateSet(designer);
  await seconds(60);
  expect(sent.slice(4)).toEqual(['新画面']);
  expect(designer.state.phase).toBe('all_success');
  expect(setEntries(designer.state.records)).toHaveLength(1);
});

test('a deleted set whose images were never sent comes back when they are', async () => {
  const { api, sent } = service();
  const designer = openPage(api);
  await fillIn(designer);
  const quote = api.quoteGenerationV2.getMockImplementation();
  api.quoteGenerationV2.mockRejectedValue(new Error('offline'));
  void generateSet(designer);
  await seconds(60);
  expect([sent, designer.state.phase]).toEqual([[], 'idle']);
  removeSetRecord(designer, designer.state.currentSetId);
  api.quoteGenerationV2.mockImplementation(quote as never);
  void generateSet(designer);
  await seconds(60);
  expect(sent).toHaveLength(4);
  expect(designer.state.phase).toBe('all_success');
});

test('重新生成 makes a failed image once, also while the set is ordered, and takes its place', async () => {
  const { api, sent } = service((prompt) => (prompt === '画面 2' && sent.length <= 4 ? 'failed' : 'made'));
  const designer = openPage(api);
  await fillIn(designer);
  void generateSet(designer);
  await seconds(60);
  expect(designer.state.results[2]?.status).toBe('failed');
  api.getGenerationV2Capabilities.mockImplementationOnce(async () => {
    await wait(3000);
    return capabilities as never;
  });
  void redoSetImage(designer, 2);
  void generateSet(designer);
  await seconds(60);
  expect(sent.slice(4)).toEqual(['画面 2']);
  expect(designer.state.results[2]?.status).toBe('succeeded');
});

function analysis() {
  const items = [1, 2, 3, 4].map((index) => ({ index, prompt: `@图片1 的白色保温杯，画面 ${index}` }));
  const task = { isDone: false };
  const api = Object.assign(service().api, {
    analyzeEcommerceSet: async () => ({ task_id: 't1', status: 'queued' }),
    getEcommerceSetAnalysisTask: async () =>
      task.isDone ? { status: 'completed', analysis_id: 'a1', items } : { status: 'running' },
  });
  return { api, task };
}

test('an analysis of a photo that was replaced meanwhile counts as outdated', async () => {
  const { api, task } = analysis();
  const designer = openPage(api);
  await fillIn(designer);
  void startSetAnalysis(designer);
  await seconds(5);
  removeReference(designer, designer.state.references[0]?.id ?? '');
  await uploadSetReferences(designer, photo('backpack.jpg'));
  task.isDone = true;
  await seconds(5);
  expect(designer.state).toMatchObject({ analysisId: 'a1', isStale: true });
});

test('an analysis that a restart interrupted can be used once its photo is back', async () => {
  const { api, task } = analysis();
  const first = openPage(api);
  await fillIn(first);
  void startSetAnalysis(first);
  await seconds(5);
  first.close();
  task.isDone = true;
  const designer = openPage(api);
  await seconds(5);
  await uploadSetReferences(designer, photo());
  expect(designer.state).toMatchObject({ phase: 'analysis_success', isStale: false });
  expect(setFormStatus(designer.state).canGenerate).toBe(true);
});

test('when a restart interrupts another analysis that then fails, the earlier one stays in use', async () => {
  const { api, task } = analysis();
  task.isDone = true;
  const first = openPage(api);
  await fillIn(first);
  void startSetAnalysis(first);
  await seconds(5);
  const { items } = first.state;
  task.isDone = false;
  void startSetAnalysis(first);
  await seconds(5);
  first.close();
  api.getEcommerceSetAnalysisTask = async () => ({ task_id: 't1', status: 'failed' });
  const designer = openPage(api);
  await seconds(5);
  expect(designer.state).toMatchObject({ phase: 'analysis_failed', analysisId: 'a1', items });
});

test.each([
  ['image_gpt_2_5', '@图片2 放在 @图片1 旁'],
  ['image_vessa2_5', '@图片2 放在 @图片1 旁'],
  ['image_gpt', '@图片3 放在 @图片1 旁'],
] as const)('for %s, a prompt with the pictures 1 and 3 reads "%s"', async (model, prompt) => {
  const designer = openPage(service().api);
  await fillIn(designer);
  await uploadSetReferences(designer, [...photo('a.jpg'), ...photo('b.jpg')], 'reference');
  designer.edit({ model });
  const references = ['@图片1', '@图片3'];
  const item = { index: 1, image_type: '', ratio: '1:1', negative_prompt: '', references };
  const request = setImageRequest(designer.state, { ...item, prompt: '@图片3 放在 @图片1 旁' }, 'id');
  expect(JSON.stringify(request)).toContain(prompt);
});
