import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SaveGeneratedImagesRequest } from '../../contracts/bridge/resultChannels';
import { renumberReferences } from '../../contracts/ecommerce-set/setReferences';
import type { BusinessMode } from '../../contracts/values/businessMode';
import { createApiClient } from '../api/ApiClient';
import { fakeService, SERVICE } from '../api/testing/fakeService';
import { memoryStorage, openTestPage } from '../api/testing/openTestPage';
import { beginAccountScope } from '../base/accountScope';
import { notePress, watchKeys } from '../base/pressSeries';
import { wait } from '../base/wait';
import type { PendingImageRequest } from '../tasks/generation-v2/PendingImageRequest';
import { neverSentTexts } from '../tasks/legacy/needsLegacyRecovery';
import type { GenerationTask } from '../tasks/records/GenerationTask';
import { patchGenerationTask, storedTask, upsertGenerationTask } from '../tasks/records/generationTaskStore';
import { aTask } from '../tasks/testing/aTask';
import {
  changeAnalysed,
  changeSetCount,
  changeSetMode,
  changeSetModel,
  editSetItem,
} from './form/formActions';
import { removeReference } from './form/referenceActions';
import { withAllPhotos } from './form/renamePhotos';
import { generateSet } from './generation/generateSet';
import { redoSetImage } from './generation/redoSetImage';
import { restoreSetRecord } from './records/followSetRecords';
import { resaveSetRecords, saveShownSetImages, saveWholeSetV2 } from './records/saveSetResults';
import { isQueuedChild, removeTaskRecord } from './records/setRecords';
import { shownSetImages } from './records/setRecordView';
import type { EcommerceSetPendingRequest } from './requests/EcommerceSetPendingRequest';
import { stopForegroundWait } from './requests/followSetRequest';
import {
  ECOMMERCE_SET_PARKED_KEY,
  listParkedSetRequests,
  parkSetRequest,
} from './requests/parkedSetRequests';
import { ECOMMERCE_SET_PENDING_KEY, readPendingSetRequest } from './requests/pendingSetRequests';
import { startSetAnalysis } from './requests/startSetAnalysis';
import { startSetDesigner } from './startSetDesigner';
import { SetDesigner } from './state/SetDesigner';
import { currentSetSpec, planSet, setImageKeys } from './state/setDraft';
import { setFormStatus } from './state/setFormStatus';

const ANALYZE = 'POST /client/ecommerce-set/analyze';
const QUERY = 'GET /client/ecommerce-set/analysis/tasks/t1';
const SUBMIT = 'POST /client/generation/submit';
const url = (name: number | string) => `https://files.test/${name}.jpg`;
const items = [1, 2, 3, 4].map((index) => ({ index, prompt: `@图片1 的画面 ${index}` }));
const FINISHED = { status: 'completed', analysis_id: 'a1', items };

let values: Map<string, string>;
let storage: ReturnType<typeof memoryStorage>;
let service: ReturnType<typeof fakeService>;
let saves: SaveGeneratedImagesRequest[];
let unwritable: string;

beforeEach(() => {
  vi.useFakeTimers();
  values = new Map([['orvx.default.output.root.v1', '/out']]);
  storage = memoryStorage(values);
  openTestPage(storage);
  service = fakeService({
    [ANALYZE]: [200, { task_id: 't1', status: 'queued' }],
    [QUERY]: [200, { status: 'running' }],
  });
  saves = [];
  unwritable = '';
  Object.assign(orvanta, {
    fileUrls: async (paths: string[]) => paths.map((path) => `orvx-local://preview/${btoa(path)}`),
    async saveGeneratedImages(request: SaveGeneratedImagesRequest) {
      saves.push(request);
      const result = (image: string, index: number) =>
        image === unwritable
          ? { index, path: '', error: '磁盘空间不足' }
          : { index, path: `/out/${saves.length}-${index}`, error: '' };
      return { results: request.images.map(result) };
    },
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const pass = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);
const sent = (call: string) => service.sent.filter((request) => request.call === call);

function openPage(user: number, businessMode: BusinessMode) {
  const session = { access_token: 'token', actor_user_id: user };
  const apiClient = createApiClient({ baseUrl: SERVICE, accessToken: 'token' });
  const designer = new SetDesigner({ apiClient, session, businessMode });
  const stop = startSetDesigner(designer);
  const photo = {
    id: 'p',
    asset_id: 'p',
    url: url('p'),
    preview_url: url('p'),
    thumbnailUrl: '',
    fileName: 'p',
    file: 'p',
  };
  designer.set({ references: renumberReferences([{ ...photo, role: 'product', source: 'upload' }]) });
  return Object.assign(designer, { stop });
}

function signIn(user = 7) {
  beginAccountScope({ actor_user_id: user });
  return openPage(user, 'domestic');
}

const storedRequest = (
  designer: SetDesigner,
  fields: Partial<EcommerceSetPendingRequest>,
): EcommerceSetPendingRequest => ({
  ...currentSetSpec(designer.state, fields.kind ?? 'analysis'),
  version: 1,
  ownerKey: '7',
  status: 'deferred',
  clientRequestId: 'old',
  startedAt: Date.now(),
  deadlineAt: 0,
  ...fields,
});

const setRecord = (fields: Partial<GenerationTask>): GenerationTask =>
  aTask({ page: 'ecommerce_set_designer', ownerKey: '7', taskId: undefined, outputDir: '/out', ...fields });

test('a slow analysis survives an interruption, a stopped wait and its deadline, and is sent once', async () => {
  const designer = signIn();
  service.answers[QUERY] = [502, {}];
  void startSetAnalysis(designer);
  await pass();
  expect(readPendingSetRequest('7')).toMatchObject({ status: 'query_interrupted', taskId: 't1' });
  service.answers[QUERY] = [200, { status: 'running' }];
  stopForegroundWait(designer);
  await pass(4_999);
  expect(sent(QUERY)).toHaveLength(1);
  await pass(300_001);
  expect([designer.state.pending?.status, designer.state.statusLine]).toEqual([
    'deferred',
    '任务仍在后台处理中，结果会自动更新',
  ]);

  service.answers[QUERY] = [200, FINISHED];
  await pass(5_000);
  expect(designer.state).toMatchObject({ phase: 'analysis_success', analysisId: 'a1', items, pending: null });
  expect([readPendingSetRequest('7'), sent(ANALYZE).length]).toEqual([null, 1]);
});

test.each<[number, object]>([
  [403, { detail: '权限不足' }],
  [404, { detail: 'Not Found' }],
  [200, { code: 500, message: '系统繁忙', data: null }],
  [200, { status: 'error', message: 'Service Unavailable' }],
  [200, { status: 'success', message: 'ok' }],
])(
  'a paid analysis survives queries that are refused for a while with %i %j, not for good',
  async (...refusal) => {
    const designer = signIn();
    service.answers[QUERY] = refusal;
    void startSetAnalysis(designer);
    await pass(60_000);
    expect(setFormStatus(designer.state).canAnalyse).toBe(false);
    expect(readPendingSetRequest('7')).toMatchObject({ status: 'query_interrupted', taskId: 't1' });
    await pass(21 * 60_000);
    expect(designer.state).toMatchObject({ phase: 'analysis_failed', pending: null });
  },
);

test.each([false, true])(
  'what is written into a row while the analysis runs stays there; restart: %s',
  async (restarts) => {
    let designer = signIn();
    editSetItem(designer, 1, '旧的');
    void startSetAnalysis(designer);
    await pass();
    editSetItem(designer, 3, '我写的');
    if (restarts) {
      designer.stop();
      designer = signIn();
    }
    service.answers[QUERY] = [200, FINISHED];
    await pass(5_000);
    expect(designer.state.phase).toBe('analysis_success');
    const prompts = designer.state.items.map(({ prompt }) => prompt);
    expect(prompts).toEqual(['@图片1 的画面 1', '@图片1 的画面 2', '我写的', '@图片1 的画面 4']);
  },
);

const plan = (name: string) =>
  items.map(({ index }) => ({ index, prompt: `@图片1 的白色保温杯，${name} ${index}` }));
const prompts = (designer: SetDesigner) => designer.state.items.map(({ prompt }) => prompt);
const promptsOf = (name: string) => plan(name).map(({ prompt }) => prompt);

/** Starts an analysis that ends when the returned function is called. */
async function analyse(designer: SetDesigner, name: string) {
  const taskId = `t${sent(ANALYZE).length + 1}`;
  const query = `GET /client/ecommerce-set/analysis/tasks/${taskId}`;
  service.answers[ANALYZE] = [200, { task_id: taskId }];
  service.answers[query] = [200, { status: 'running' }];
  void startSetAnalysis(designer);
  await pass(5_000);
  return async () => {
    service.answers[query] = [200, { status: 'completed', analysis_id: name, items: plan(name) }];
    await pass(20_000);
  };
}

test.each([
  ['first', false],
  ['last', false],
  ['first', true],
])('both kinds of set are analysed at once: the first one ends %s; restart: %s', async (order, restarts) => {
  let designer = signIn();
  const ends = [await analyse(designer, '详情')];
  changeSetMode(designer, 'main_image_set');
  ends.push(await analyse(designer, '主图'));
  designer.edit({ ratio: '9:16' });
  changeSetCount(designer, 6);
  changeAnalysed(designer, { notes: '' });
  if (restarts) {
    designer.stop();
    designer = signIn();
  }
  for (const end of order === 'first' ? ends : ends.toReversed()) await end();
  expect(designer.state).toMatchObject({ mode: 'main_image_set', ratio: '9:16', count: 6, isStale: false });
  expect(prompts(designer)).toEqual([...promptsOf('主图'), '', '']);
  expect(designer.state.analysisNotice.text).toBe('分析成功，提示词已填入详情页套图');
  changeSetMode(designer, 'detail_page_set');
  expect(prompts(designer)).toEqual([...promptsOf('详情'), '', '']);
  expect([designer.state.ratio, listParkedSetRequests('7')]).toEqual(['4:5', []]);
});

test.each([false, true])(
  'an analysis names the photos that it was asked about, also after one was deleted; restart: %s',
  async (restarts) => {
    let designer = signIn();
    const [photo] = designer.state.references;
    if (!photo) throw new Error('no photo');
    const references = ['a', 'b', 'c'].map((id) => ({ ...photo, id, file: id, role: 'reference' as const }));
    designer.set({ references: renumberReferences([photo, ...references]) });
    changeAnalysed(designer, { notes: '像 @图片4' });
    editSetItem(designer, 1, '@图片3');
    void startSetAnalysis(designer);
    await pass();
    removeReference(designer, 'b');
    if (restarts) {
      designer.stop();
      designer = signIn();
      designer.set({ references: [] });
    }
    const prompt = '把 @图片1 放在 @图片3 里，光线如 @图片4';
    service.answers[QUERY] = [200, { ...FINISHED, items: items.map((item) => ({ ...item, prompt })) }];
    await pass(5_000);
    expect(prompts(designer)).toEqual(Array(4).fill('把 @图片1 放在  里，光线如 @图片3'));
    expect(designer.state).toMatchObject({ notes: '像 @图片3', analysedFor: { notes: '像 @图片3' } });
    // The deleted photo can still come back.
    if (!restarts) expect(withAllPhotos(designer.state).items[0]?.prompt).toBe(prompt);
  },
);

test.each(['first', 'last'])(
  'of two analyses for the same rows, the later one counts; it ends %s',
  async (order) => {
    const designer = signIn();
    const older = await analyse(designer, '旧');
    // The settings of the images are no part of it.
    changeSetModel(designer, 'image_vessa2_5');
    designer.edit({ ratio: '3:4', format: 'png' });
    expect(setFormStatus(designer.state).canAnalyse).toBe(false);
    changeAnalysed(designer, { notes: '要有阳光' });
    const newer = await analyse(designer, '新');
    for (const end of order === 'first' ? [newer, older] : [older, newer]) await end();
    expect(prompts(designer)).toEqual(promptsOf('新'));
    expect(designer.state).toMatchObject({ analysisId: '新', isStale: false });
  },
);

test('an analysis takes no prompt that was ordered meanwhile, and its images stay known as made', async () => {
  const designer = signIn();
  const { references } = designer.state;
  // With typed prompts, both product photos are sent.
  designer.set({ references: renumberReferences([...references, ...references]) });
  for (const { index } of items) editSetItem(designer, index, `白底 ${index}`);
  const end = await analyse(designer, '方案');
  changeSetCount(designer, 3);
  service.answers[SUBMIT] = [1, 2, 3].map((index) => answer(index));
  void generateSet(designer);
  await pass(5_000);
  changeSetCount(designer, 4);
  editSetItem(designer, 4, '');
  await end();
  expect(prompts(designer)).toEqual(['白底 1', '白底 2', '白底 3', promptsOf('方案')[3]]);
  expect(planSet(designer.state).pictures.map(({ repeating }) => repeating)).toEqual([
    'made',
    'made',
    'made',
    'anew',
  ]);
});

test.each([
  ['白底', '', 4],
  ['', 'Tab', 4],
  ['白底', 'Tab', 0],
])(
  'rows with "%s", then the key "%s", then an analysis: a press at once orders %i',
  async (before, key, count) => {
    const page = new EventTarget();
    watchKeys(page as Window);
    const designer = signIn();
    for (const { index } of items) editSetItem(designer, index, before);
    void startSetAnalysis(designer);
    await pass(1_000);
    if (key) page.dispatchEvent(Object.assign(new Event('keydown'), { key, getModifierState: () => false }));
    service.answers[QUERY] = [200, FINISHED];
    await pass(1_500);
    void generateSet(designer);
    await pass(5_000);
    expect(sent(SUBMIT)).toHaveLength(count);
    // Whoever edits the prompts has seen them.
    editSetItem(designer, 1, '改过');
    void generateSet(designer);
    await pass(5_000);
    expect(sent(SUBMIT).length).toBeGreaterThanOrEqual(4);
  },
);

test('an analysis whose rows were all ordered, or whose product has gone, says that it changes nothing', async () => {
  const designer = signIn();
  for (const { index } of items) editSetItem(designer, index, `白底 ${index}`);
  const first = await analyse(designer, '一');
  void generateSet(designer);
  await first();
  expect(designer.state.analysisNotice.text).toBe('分析成功，但提示词已改过或已用于生成，未填入详情页套图');
  const second = await analyse(designer, '二');
  changeSetMode(designer, 'main_image_set');
  const [photo] = designer.state.references;
  changeAnalysed(designer, { references: photo ? [{ ...photo, file: 'next' }] : [] });
  const third = await analyse(designer, '三');
  await second();
  expect(designer.state.analysisNotice.text).toBe('分析成功，但商品图已更换，未填入详情页套图');
  await third();
  changeSetMode(designer, 'detail_page_set');
  expect(prompts(designer)).toEqual([1, 2, 3, 4].map((index) => `白底 ${index}`));
});

test('another photo of the product, added meanwhile, keeps no analysis from its rows', async () => {
  const designer = signIn();
  const end = await analyse(designer, '方案');
  editSetItem(designer, 1, '白底');
  const { references } = designer.state;
  const second = references.map((photo) => ({ ...photo, id: 'q', file: 'q' }));
  changeAnalysed(designer, { references: renumberReferences([...references, ...second]) });
  await end();
  expect(prompts(designer)).toEqual(['白底', ...promptsOf('方案').slice(1)]);
});

test('an analysis that an earlier version has parked for an order takes no prompt of it', async () => {
  const designer = signIn();
  editSetItem(designer, 1, '白底 1');
  parkSetRequest(storedRequest(designer, { taskId: 't1' }));
  service.answers[QUERY] = [200, FINISHED];
  await pass(20_000);
  expect(prompts(designer)).toEqual(['白底 1', ...items.slice(1).map(({ prompt }) => prompt)]);
});

test('a set can be ordered once the wait for a slow analysis is stopped, whose prompts still arrive', async () => {
  const designer = signIn();
  for (const index of [1, 2, 3]) editSetItem(designer, index, `白底 ${index}`);
  designer.api.analyzeEcommerceSet = () => wait(60_000).then(() => FINISHED);
  void startSetAnalysis(designer);
  await pass(5_000);
  stopForegroundWait(designer);
  changeSetCount(designer, 3);
  void generateSet(designer);
  await pass(5_000);
  expect(sent(SUBMIT)).toHaveLength(3);
  changeSetCount(designer, 4);
  await pass(80_000);
  expect(prompts(designer)).toEqual(['白底 1', '白底 2', '白底 3', '@图片1 的画面 4']);
});

test('an analysis whose reply comes after the next sign-in, and beside a later one, fills its rows', async () => {
  const first = signIn();
  first.api.analyzeEcommerceSet = () => wait(5_000).then(() => ({ ...FINISHED, items: plan('详情') }));
  void startSetAnalysis(first);
  first.stop();
  const designer = signIn();
  changeSetMode(designer, 'main_image_set');
  const end = await analyse(designer, '主图');
  await end();
  expect(prompts(designer)).toEqual(promptsOf('主图'));
  changeSetMode(designer, 'detail_page_set');
  expect(prompts(designer)).toEqual(promptsOf('详情'));
});

test('a double click sends one analysis, also when its reply says nothing', async () => {
  service.answers[ANALYZE] = [200, {}];
  const designer = signIn();
  await startSetAnalysis(designer);
  await startSetAnalysis(designer);
  expect(sent(ANALYZE)).toHaveLength(1);
  await pass(1_000);
  await startSetAnalysis(designer);
  expect(sent(ANALYZE)).toHaveLength(2);
});

test('clicks that go on when an analysis ends buy no other one', async () => {
  const designer = signIn();
  void startSetAnalysis(designer);
  await pass(10_000);
  notePress();
  service.answers[QUERY] = [200, FINISHED];
  await pass(2_500);
  notePress();
  await startSetAnalysis(designer);
  expect(designer.state).toMatchObject({ phase: 'analysis_success', analysisId: 'a1', pending: null });
  await pass(5_000);
  void startSetAnalysis(designer);
  await pass();
  expect(sent(ANALYZE)).toHaveLength(2);
});

test.each<[string, [number, object]]>([
  ['no reply', [0, {}]],
  ['a server error in an envelope', [200, { code: 500, message: '系统繁忙，请稍后再试', data: null }]],
  ['the reply of another request', [200, { task_id: 't9', client_request_id: 'another' }]],
])(
  'an analysis with %s is never sent again, and blocks an equal one until it can no longer arrive, across a restart',
  async (_, answer) => {
    service.answers[ANALYZE] = answer;
    const first = signIn();
    editSetItem(first, 2, '手写的提示词');
    await startSetAnalysis(first);
    await pass(10 * 60_000);
    first.stop();

    const designer = signIn();
    await startSetAnalysis(designer);
    await pass(10 * 60_000);
    expect(designer.state.statusLine).toMatch(/^提交结果尚未确认.*\d\d:\d\d 后可重新提交$/);
    expect(setFormStatus(designer.state)).toMatchObject({ canAnalyse: false, isBusy: false });
    await pass(75_000);
    expect(setFormStatus(designer.state).canAnalyse).toBe(true);
    expect([sent(ANALYZE).length, designer.state.items[1]?.prompt]).toEqual([1, '手写的提示词']);
  },
);

test.each([
  [FINISHED, 'analysis_success'],
  [{ task_id: 't1' }, 'analyzing'],
  [{ status: 'failed', message: '分析失败' }, 'analysis_failed'],
])('the reply %j after an account switch waits for its own account', async (reply, phase) => {
  service.answers[ANALYZE] = [200, reply];
  const first = signIn();
  void startSetAnalysis(first);
  first.stop();
  const other = signIn(8);
  await pass(60_000);
  expect(other.state).toMatchObject({ phase: 'idle', pending: null, analysisId: '' });
  expect(sent(QUERY)).toEqual([]);
  other.stop();
  expect(signIn().state.phase).toBe(phase);
});

test.each<[string, () => void, string]>([
  [
    'loses what is written',
    () => Object.assign(storage, { setItem() {} }),
    '本地任务记录无法完整保存，本次未提交；请检查本地存储空间',
  ],
  [
    'holds a damaged parked list',
    () =>
      values.set(
        ECOMMERCE_SET_PARKED_KEY,
        '{"version":1,"tasks":{"7":[{"ownerKey":"8","clientRequestId":"x"}]}}',
      ),
    '本地任务记录无法读取，新任务暂未提交',
  ],
])('nothing is sent while the storage %s', async (_, damage, message) => {
  const designer = signIn();
  for (const { index } of items) editSetItem(designer, index, '白底');
  damage();
  for (const press of [startSetAnalysis, generateSet]) {
    designer.say('');
    await press(designer);
    expect(designer.state.statusLine).toBe(message);
  }
  expect(service.calls().filter((call) => call.startsWith('POST'))).toEqual([]);
});

test('the page of the other market neither takes over a running analysis nor overwrites its entry', async () => {
  const domestic = signIn();
  void startSetAnalysis(domestic);
  await pass();
  const cross = openPage(7, 'crossBorder');
  expect(cross.state.pending).toBeNull();
  service.answers[ANALYZE] = [200, { task_id: 't2' }];
  void startSetAnalysis(cross);
  await pass(4_000);
  expect([readPendingSetRequest('7')?.taskId, listParkedSetRequests('7')[0]?.taskId]).toEqual(['t2', 't1']);
  service.answers[QUERY] = [200, FINISHED];
  await pass(2_000);
  expect([domestic.state.analysisId, cross.state.analysisId, readPendingSetRequest('7')?.taskId]).toEqual([
    'a1',
    '',
    't2',
  ]);
});

test('after a restart, only the page of its market takes the prompts of an analysis', async () => {
  const domestic = signIn();
  await analyse(domestic, '国内');
  domestic.stop();
  const cross = openPage(7, 'crossBorder');
  const end = await analyse(cross, '跨境');
  service.answers[QUERY] = [200, { ...FINISHED, items: plan('国内') }];
  await end();
  expect(prompts(cross)).toEqual(promptsOf('跨境'));
  const later = openPage(7, 'domestic');
  await pass();
  expect([prompts(later), listParkedSetRequests('7')]).toEqual([promptsOf('国内'), []]);
});

test('an analysis that a crash cut off in one market keeps neither from analysing for good', async () => {
  beginAccountScope({ actor_user_id: 7 });
  const cross = openPage(7, 'crossBorder');
  const cutOff = storedRequest(cross, { status: 'submitting', businessMode: 'domestic' });
  values.set(ECOMMERCE_SET_PENDING_KEY, JSON.stringify(cutOff));
  changeSetCount(cross, 6);
  void startSetAnalysis(cross);
  await pass();
  expect(sent(ANALYZE)).toHaveLength(1);
  expect(listParkedSetRequests('7')).toHaveLength(1);
  await pass(21 * 60_000);
  expect(listParkedSetRequests('7')).toEqual([]);
});

test.each<[string, Partial<EcommerceSetPendingRequest>, [number, unknown], number]>([
  ['has finished', { taskId: 't1' }, [200, { ...FINISHED, status: 'running' }], 0],
  ['is gone', { taskId: 't1', startedAt: 0 }, [404, {}], 0],
  ['is not known for a while', { taskId: 't1' }, [404, {}], 1],
  ['was stored as completed', { taskId: 't1', status: 'completed_analysis' }, [503, {}], 0],
  ['was lost long ago', { startedAt: 0 }, [503, {}], 0],
  ['was lost just now', {}, [503, {}], 1],
  ['cannot be queried', { taskId: 't1' }, [503, {}], 1],
  ['names no photos', { taskId: 't1', photos: undefined }, [503, {}], 1],
])('a parked analysis that %s', async (_, fields, answer, left) => {
  const designer = signIn();
  await pass();
  parkSetRequest(storedRequest(designer, fields));
  service.answers[QUERY] = answer;
  await pass(15_000);
  expect(listParkedSetRequests('7')).toHaveLength(left);
  expect(setFormStatus(designer.state).canAnalyse).toBe(left === 0);
});

test('a whole-set request of an earlier version is followed to its end and saved once', async () => {
  const first = signIn();
  first.stop();
  upsertGenerationTask(setRecord({ id: 'w' }));
  const request = storedRequest(first, { kind: 'generation', localTaskId: 'w' });
  values.set(ECOMMERCE_SET_PENDING_KEY, JSON.stringify({ ...request, task_id: ' g1 ' }));
  const made = [1, 2, 4].map((index) => ({ index, image_url: url(index) }));
  service.answers['GET /client/ecommerce-set/tasks/g1'] = [
    [200, { status: 'running' }],
    [200, { status: 'partial_success', items: made }],
  ];
  const designer = signIn();
  await pass(60_000);
  expect(designer.state).toMatchObject({ phase: 'partial_success', pending: null });
  expect(saves).toMatchObject([{ subDirs: ['商品套图_w'], imageNumbers: [1, 2, 4] }]);
  expect(storedTask('w')).toMatchObject({ status: '部分成功', details: { 自动保存: '成功' } });
});

test('a parked whole-set request is saved in the background, and then unparked', async () => {
  const designer = signIn();
  await pass();
  upsertGenerationTask(setRecord({ id: 'w' }));
  parkSetRequest(storedRequest(designer, { kind: 'generation', taskId: 'g1', localTaskId: 'w' }));
  const made = items.map(({ index }) => ({ index, image_url: url(index) }));
  service.answers['GET /client/ecommerce-set/tasks/g1'] = [200, { status: 'succeeded', items: made }];
  await pass(45_000);
  expect(saves).toMatchObject([{ imageNumbers: [1, 2, 3, 4] }]);
  expect([storedTask('w')?.status, listParkedSetRequests('7')]).toEqual(['已完成', []]);
});

test('a redo that an earlier version left open is polled, saved once and shown in its set', async () => {
  beginAccountScope({ actor_user_id: 7 });
  const spec = { count: 4, mode: 'main_image_set', format: 'jpeg', resolution: '1K' };
  const results = { 1: { status: 'succeeded', url: url(1) } };
  const preview = JSON.stringify({ version: 1, index: 2, results, spec });
  upsertGenerationTask(setRecord({ id: 'r', details: { ecommerceRegenerationPreview: preview } }));
  upsertGenerationTask(
    setRecord({
      id: 'r-1',
      generationBatchId: 'r',
      taskId: 'image_9',
      status: '生成中',
      details: { 结果序号: '2/4' },
      regenerateRequest: { submitMethod: 'generation', payload: {} },
    }),
  );
  const done = { task_id: 'image_9', status: 'completed', result_urls: [url(9)] };
  service.answers['GET /client/generation/tasks/image_9'] = [200, done];
  const designer = openPage(7, 'domestic');
  await pass(65_000);
  expect(saves).toMatchObject([{ images: [url(9)], imageNumbers: [2] }]);
  expect(designer.state).toMatchObject({
    phase: 'all_success',
    submissionGuard: '',
    results: { 1: { url: url(1) }, 2: { status: 'succeeded' } },
  });
});

test('a generation-v2 set of an earlier version is shown by image number, and saved again', async () => {
  const designer = signIn();
  upsertGenerationTask(
    setRecord({
      id: 'v',
      taskId: 'v2_v',
      generationRoute: 'v2',
      status: '部分完成',
      resultImages: [url(1), url(3)],
      generationResultIndexes: [0, 2],
      regenerateRequest: { submitMethod: 'generation-v2', payload: { items: items.slice(0, 3) } },
    }),
  );
  for (const record of designer.state.records) restoreSetRecord(designer, record);
  expect(designer.state.results).toMatchObject({ 2: { status: 'failed' }, 3: { url: url(3) } });
  await saveWholeSetV2(designer);
  expect(saves).toMatchObject([{ subDirs: ['商品套图_v'], imageNumbers: [1, 3] }]);
});

test.each([
  ['', 3],
  ['not_found', 4],
])('while the lookup of a lost image says "%s", the set orders %i images', (legacyLookupEvidence, count) => {
  const designer = signIn();
  for (const { index, prompt } of items) editSetItem(designer, index, prompt);
  const details = { pictureKey: setImageKeys(designer.state)[0] ?? '', legacyLookupEvidence };
  const request = setRecord({ id: 'lost', generationSubmissionState: 'unknown', details });
  designer.set({ poster: { ...designer.state.poster, pending: [request as PendingImageRequest] } });
  expect(planSet(designer.state).asked).toHaveLength(count);
});

test('typed prompts survive a smaller count and a restart', () => {
  const first = signIn();
  changeSetCount(first, 6);
  editSetItem(first, 6, '第六张');
  changeSetCount(first, 2);
  changeSetModel(first, 'image_vessa2_5');
  expect(first.state).toMatchObject({ ratio: '1:1', resolution: '2K' });
  first.stop();
  const designer = signIn();
  expect(designer.state).toMatchObject({ count: 2, model: 'image_vessa2_5', ratio: '1:1' });
  changeSetCount(designer, 6);
  expect(designer.state.items[5]?.prompt).toBe('第六张');
  expect(signIn(8).state.count).toBe(4);
});

test('each kind of set keeps its rows, analysed or typed, whatever the count, also over a restart', async () => {
  const analysed = [1, 2, 3, 4, 5, 6].map((index) => ({ index, prompt: `@图片1 的画面 ${index}` }));
  service.answers[ANALYZE] = [200, { ...FINISHED, items: analysed }];
  const first = signIn();
  changeSetCount(first, 6);
  await startSetAnalysis(first);
  await pass(1_000);
  const { items: bought, analysisPrompts } = first.state;
  const keys = setImageKeys(first.state);
  changeSetCount(first, 3);
  expect(setImageKeys(first.state)).toEqual(keys.slice(0, 3));
  changeSetMode(first, 'main_image_set');
  expect(first.state).toMatchObject({ analysisId: '', ratio: '1:1', items: [{ prompt: '' }, {}, {}] });
  editSetItem(first, 3, '手写');
  first.stop();

  const designer = signIn();
  changeSetCount(designer, 5);
  expect(designer.state.items[2]).toMatchObject({ image_type: '细节主图', prompt: '手写' });
  changeSetMode(designer, 'detail_page_set');
  expect(designer.state.items).toEqual(bought.slice(0, 5));
  changeSetCount(designer, 6);
  expect(designer.state).toMatchObject({ items: bought, analysisId: 'a1', analysisPrompts, isStale: false });
});

test('the prompts of an analysis can be used with a model that lacks its ratio', () => {
  const designer = signIn();
  for (const index of [1, 2, 3, 4]) editSetItem(designer, index, `白底 ${index}`);
  designer.edit({ analysisId: 'a1' });
  changeSetModel(designer, 'image_vessa2_5');
  expect(designer.state.statusLine).toBe('当前模型不支持 4:5，已切换为 1:1；请确认画面比例。');
  expect(setFormStatus(designer.state).canGenerate).toBe(true);
  changeSetModel(designer, 'image_gpt');
  expect(designer.state).toMatchObject({ ratio: '1:1', statusLine: '' });
});

const answer = (index: number, status = 'completed'): [number, unknown] => [
  200,
  { task_id: `image_${index}`, status, ...(status === 'completed' && { result_urls: [url(index)] }) },
];

test('only the image whose save failed is saved again, and a redo that fails is not called done', async () => {
  beginAccountScope({ actor_user_id: 7 });
  const designer = openPage(7, 'crossBorder');
  changeSetCount(designer, 2);
  changeSetModel(designer, 'image_vessa2_5');
  for (const index of [1, 2]) editSetItem(designer, index, '白底');
  service.answers[SUBMIT] = [
    answer(1),
    answer(2),
    [200, { task_id: 'image_3', status: 'failed', message: '画面不合规' }],
  ];
  unwritable = url(2);
  void generateSet(designer);
  void generateSet(designer);
  await pass(1_000);
  expect([designer.state.phase, saves.length]).toEqual(['save_failed', 2]);
  expect(sent(SUBMIT).map(({ body }) => body.model)).toEqual(['image_vessa2_5', 'image_vessa2_5']);

  unwritable = '';
  designer.set({ outputDir: '/other' });
  await resaveSetRecords(designer);
  const { currentSetId, phase } = designer.state;
  expect(saves.slice(2)).toMatchObject([
    { outputDir: '/other', subDirs: [`p_商品套图_${currentSetId}`], imageNumbers: [2] },
  ]);
  expect([phase, storedTask(currentSetId)?.status]).toEqual(['all_success', '已完成']);

  void redoSetImage(designer, 1);
  void redoSetImage(designer, 1);
  await pass(2_000);
  expect([sent(SUBMIT).length, designer.state.statusLine]).toEqual([3, '画面不合规']);
  expect(designer.state.results[1]?.status).toBe('succeeded');
});

test('of a set that is made anew, a restart leaves only the images missing that were not sent', async () => {
  const designer = signIn();
  changeSetCount(designer, 6);
  for (const index of [1, 2, 3, 4, 5, 6]) editSetItem(designer, index, `白底 ${index}`);
  service.answers[SUBMIT] = [1, 2, 3, 4, 5, 6].map((index) => answer(index));
  void generateSet(designer);
  await pass(20_000);
  service.answers[SUBMIT] = [200, { task_id: 'image_7', status: 'running' }];
  void generateSet(designer);
  await pass(1_000);
  const unsent = designer.state.records.filter(isQueuedChild);
  for (const { id } of unsent) patchGenerationTask(id, neverSentTexts);
  expect([unsent.length, planSet(designer.state).asked.length]).toEqual([2, 2]);
});

test('the redo of a failed image belongs to the set that is saved again', async () => {
  const designer = signIn();
  changeSetCount(designer, 2);
  for (const index of [1, 2]) editSetItem(designer, index, `白底 ${index}`);
  service.answers[SUBMIT] = [answer(1), answer(2, 'failed'), answer(3)];
  void generateSet(designer);
  await pass(2_000);
  unwritable = url(3);
  void redoSetImage(designer, 2);
  await pass(2_000);
  expect(designer.state.phase).toBe('save_failed');

  unwritable = '';
  await resaveSetRecords(designer);
  expect(saves.at(-1)?.images).toEqual([url(3)]);
  expect(designer.state.phase).toBe('all_success');

  saves = [];
  await resaveSetRecords(designer);
  expect(saves.flatMap(({ images }) => images)).toEqual([url(1), url(3)]);

  const child = designer.state.records.find(({ taskId }) => taskId === 'image_1');
  removeTaskRecord(child?.id ?? '');
  saves = [];
  await resaveSetRecords(designer);
  expect(saves).toMatchObject([{ images: [url(1), url(3)], imageNumbers: [1, 2] }]);
  expect(designer.state).toMatchObject({ phase: 'all_success', saveNotice: { tone: 'success' } });
});

test('an image whose file was deleted meanwhile is downloaded from the service', async () => {
  const designer = signIn();
  changeSetCount(designer, 2);
  for (const index of [1, 2]) editSetItem(designer, index, `白底 ${index}`);
  service.answers[SUBMIT] = [answer(1), answer(2)];
  void generateSet(designer);
  await pass(2_000);
  const images = shownSetImages(designer.state.results);
  const kept = images[1]?.url;
  Object.assign(orvanta, { localPreviewExists: async (file: string) => file === kept });
  await saveShownSetImages(designer, images);
  expect(saves.at(-1)).toMatchObject({ images: [url(1), kept], imageNumbers: [1, 2] });
});

test('an image that is added to a set joins the redo of its first one', async () => {
  const designer = signIn();
  changeSetCount(designer, 1);
  editSetItem(designer, 1, '白底 1');
  service.answers[SUBMIT] = [answer(1, 'failed'), answer(2), answer(3)];
  void generateSet(designer);
  await pass(2_000);
  void redoSetImage(designer, 1);
  await pass(20_000);
  changeSetCount(designer, 2);
  editSetItem(designer, 2, '白底 2');
  void generateSet(designer);
  await pass(2_000);
  expect(sent(SUBMIT)).toHaveLength(3);
  expect(designer.state).toMatchObject({
    statusLine: '全部生成完成',
    results: { 1: { status: 'succeeded' }, 2: { status: 'succeeded' } },
  });
});

test('a set keeps its images when the missing one is ordered with a smaller count', async () => {
  const designer = signIn();
  changeSetCount(designer, 4);
  for (const index of [1, 2, 3, 4]) editSetItem(designer, index, `白底 ${index}`);
  service.answers[SUBMIT] = [answer(1), answer(2, 'failed'), answer(3), answer(4), answer(5)];
  void generateSet(designer);
  await pass(20_000);
  changeSetCount(designer, 3);
  void generateSet(designer);
  await pass(2_000);
  expect(sent(SUBMIT)).toHaveLength(5);
  expect(designer.state).toMatchObject({
    statusLine: '全部生成完成',
    results: {
      1: { taskId: 'image_1' },
      2: { taskId: 'image_5' },
      3: { taskId: 'image_3' },
      4: { taskId: 'image_4' },
    },
  });
});
