import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { ProductPackageFile } from '../../../contracts/bridge/resultChannels';
import type { ApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { picturesFor, planOrder } from '../../tasks/generation-v2/planOrder';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  loadGenerationTasks,
  pageHistory,
  patchGenerationTask,
  upsertGenerationTask,
} from '../../tasks/records/generationTaskStore';
import { replayTask } from '../../tasks/replay/replayTask';
import { aTask } from '../../tasks/testing/aTask';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import type { SkuImageApi } from '../sku/skuImageRequest';
import {
  emptyPackageForm,
  type PackageOrder,
  productDisplayName,
  productItemsFromFiles,
} from './PackageForm';
import { storedPackageRows } from './PackageProductRow';
import { PackageProgress } from './PackageProgress';
import { packageFolderBaseName } from './packageFiles';
import { createPictureList } from './packagePictures';
import { keepLegacyReports, rewritePackageReports } from './packageReports';
import { packageRequest } from './packageRequests';
import { folderWithin, groupByPackage, isPackageComplete, packageTask } from './packageTasks';
import { runLegacyPackage } from './runLegacyPackage';

vi.mock('../../api/uploads/uploads', () => ({
  uploadFiles: async (_: unknown, files: File[]) => files.map(({ name }) => `https://files.example/${name}`),
}));

const photo = new File([], 'cup.png', { type: 'image/png', lastModified: 1 });
const order: PackageOrder = {
  ...emptyPackageForm,
  businessMode: 'domestic',
  outputRoot: '/out',
  operator: '',
  products: [{ id: 'p', name: '杯', file: photo }],
  main_images: { ...emptyPackageForm.main_images, enabled: false },
  detail_images: { ...emptyPackageForm.detail_images, enabled: false },
  sku_images: { ...emptyPackageForm.sku_images, enabled: true, presets: [1, 3] },
};
const onlyWhite: PackageOrder = { ...order, sku_images: emptyPackageForm.sku_images };

const picturesOf = (each: PackageOrder) => each.products.flatMap(createPictureList(each));
const keysOf = (each: PackageOrder) => picturesOf(each).map(({ key }) => key);
const planOf = (each: PackageOrder) =>
  planOrder(keysOf(each), [], pageHistory('product_package', 'domestic'));

/** Orders what the form lacks on the legacy route. Gives the last line of the log, at the end of the run. */
async function run(form: PackageOrder, calls: SkuImageApi) {
  const progress = new PackageProgress();
  const asked = picturesFor(planOf(form).asked, picturesOf(form), keysOf(form));
  await runLegacyPackage(calls, form, asked, progress);
  const last = () => progress.getState().log[0]?.message;
  await expect.poll(() => last()?.text).toContain('素材包');
  return last();
}

/** The last files written to each folder. */
let written: Record<string, ProductPackageFile[]>;
let saving: ReturnType<typeof fakeSaving>;
const manifest = (folder = Object.keys(written)[0] ?? '') =>
  JSON.parse(written[folder]?.[0]?.content ?? '{}');
beforeEach(() => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1001 });
  written = {};
  saving = fakeSaving({
    productPackagePrepareDirectory: async () => ({ ok: true, outputDir: '/out/杯' }),
    productPackageWriteFiles: async (request: { outputDir: string; files: ProductPackageFile[] }) => {
      written[request.outputDir] = request.files;
      return { ok: true, written: request.files.map(({ relativePath }) => relativePath) };
    },
  });
});
afterEach(() => vi.unstubAllGlobals());

test.each([
  ['a/b:c?', '', 'a b c_20250131_090507'],
  ['<>|', '', '未命名商品_20250131_090507'],
  ['x'.repeat(70), '', `${'x'.repeat(60)}_20250131_090507`],
  ['x'.repeat(70), '_1234abcd_12', `${'x'.repeat(52)}_20250131_090507_1234abcd_12`],
])('names the folder of %s with the suffix "%s"', (name, suffix, folder) => {
  expect(packageFolderBaseName(name, new Date(2025, 0, 31, 9, 5, 7), suffix)).toBe(folder);
});

const { white_bg: white, sku_images: sku } = order;
test.each<[Partial<PackageOrder>, boolean]>([
  [{ sku_images: { ...sku, presets: [3], hasCustom: true, custom: '7' } }, true],
  [{ sku_images: { ...sku, resolution: '4K' }, white_bg: { ...white, enabled: false } }, true],
  [{ sku_images: { ...sku, templateId: 'white_background' } }, false],
  [{ engine: 'image_gpt_2_5' }, false],
])('an order changed by %j asks for the three-pack again: %s', (changes, isSame) => {
  expect(keysOf({ ...order, ...changes }).includes(keysOf(order).at(-1) ?? '')).toBe(isSame);
});

const named = (...names: string[]): PackageOrder => ({
  ...order,
  products: order.products.flatMap((product) => names.map((name) => ({ ...product, id: name, name }))),
});

const keepReports = () =>
  onTestFinished(keepLegacyReports('domestic', (failure) => expect(failure).toBeNull()));

/** Each product gets a folder of its own. */
const prepareFolder = async ({ parentDir, folderName }: { parentDir?: string; folderName?: string }) => ({
  ok: true as const,
  outputDir: `${parentDir}/${folderName}`,
});
const submit = async ({ client_request_id: id }: { client_request_id: string }, beforeSend: () => void) => {
  beforeSend();
  return { task_id: id, status: 'completed', result_urls: [`https://r.test/${id}`] };
};
const api = { submitGeneration: submit, submitWhiteBgGpt: submit } as unknown as SkuImageApi;

test('one photo under two names is two products, each with its own folder and SKU pictures', async () => {
  orvanta.productPackagePrepareDirectory = prepareFolder;
  for (const form of [named('杯500ml'), named('杯500ml', '杯1000ml')]) await run(form, api);
  const packages = groupByPackage(loadGenerationTasks()).map(([folder, { length }]) => [folder, length]);
  expect(packages).toEqual([
    [expect.stringMatching('/杯1000ml_'), 3],
    [expect.stringMatching('/杯500ml_'), 3],
  ]);
});

test.each(['its requests', 'its folder'])(
  'a product goes on in its first folder after %s were refused',
  async (refused) => {
    const refuse = async () => Promise.reject(new Error('余额不足'));
    const isFolder = refused === 'its folder';
    const poor = { submitGeneration: refuse, submitWhiteBgGpt: refuse } as unknown as SkuImageApi;
    keepReports();
    orvanta.productPackagePrepareDirectory = isFolder ? refuse : prepareFolder;
    await run(order, isFolder ? api : poor);
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
    onTestFinished(() => void vi.useRealTimers());
    orvanta.productPackagePrepareDirectory = prepareFolder;
    await run(order, api);
    expect(storedPackageRows(loadGenerationTasks())).toMatchObject([
      { cells: { white_bg: { state: 'done' }, sku_images: { state: 'done' } } },
    ]);
    // The list drops refused requests first.
    expect(isPackageComplete(loadGenerationTasks().filter(({ status }) => status === '已完成'))).toBe(true);
    await expect.poll(() => manifest().summary).toMatchObject({ status: 'success', total_files: 3 });
  },
);

test('texts typed for another prompt mode ask for no other pictures', () => {
  const { main_images: main, detail_images: detail } = emptyPackageForm;
  const typed = {
    main_images: { ...main, combinedPrompt: '户外', schemePrompts: ['雪地', '', '', ''] },
    detail_images: { ...detail, manualPrompts: ['首屏', ...detail.manualPrompts.slice(1)] },
  };
  const auto = { ...onlyWhite, main_images: main, detail_images: detail };
  expect(keysOf({ ...auto, ...typed })).toEqual(keysOf(auto));
  const combined = { ...typed.main_images, promptMode: 'combined' };
  const manual = { ...typed.detail_images, promptMode: 'manual' };
  const chosen = keysOf({ ...auto, main_images: combined, detail_images: manual });
  expect(chosen.filter((key) => keysOf(auto).includes(key))).toHaveLength(1);
  const hinted = {
    main_images: { ...combined, productHint: '春季新品' },
    detail_images: { ...manual, productHint: '突出卖点' },
  };
  expect(keysOf({ ...auto, ...hinted })).toEqual(chosen);
});

test.each(['legacy', 'image_gpt_2_5'] as const)(
  "with %s, a supplement for all products stands beside each product's own name",
  (engine) => {
    const main_images = { ...emptyPackageForm.main_images, productHint: '春季新品' };
    const detail_images = { ...emptyPackageForm.detail_images, productHint: '突出卖点' };
    const white_bg = { ...white, model: 'image_nanoBanana2', productType: '厨房用品' };
    const form = { ...order, engine, main_images, detail_images, white_bg };
    const product = 'https://files.example/cup.png';
    const promptOf = (step: 'main_images' | 'detail_images' | 'white_bg') =>
      packageRequest(form, { step, name: '保温杯' }, 'id', { product, references: [] }).payload.prompt;
    expect(promptOf('main_images')).toContain('保温杯；春季新品');
    expect(promptOf('detail_images')).toContain('保温杯；突出卖点');
    expect(promptOf('white_bg')).toContain('保温杯；厨房用品');
  },
);

test('a picture that could not be saved counts once it is; a refused one fails, and is the only one ordered again', async () => {
  const sent: string[] = [];
  const submit = async (body: { sku_quantity?: number }, beforeSend: () => void) => {
    const name = body.sku_quantity ? `sku${body.sku_quantity}` : 'white';
    sent.push(name);
    if (name === 'sku3' && sent.length < 4) throw new Error('余额不足');
    beforeSend();
    const result_urls = [`https://r.test/${name}`];
    return { task_id: name, status: 'completed', charged_points: 0.8, result_urls };
  };
  saving.refuse('https://r.test/white');
  const api = { submitGeneration: submit, submitWhiteBgGpt: submit } as unknown as SkuImageApi;
  keepReports();
  expect(await run(order, api)).toEqual({
    text: '素材包有 1 个任务失败，其余任务已继续执行；1 个任务正在恢复连接，结果会自动保存，请勿重复生成',
    tone: 'error',
    isAnnounced: true,
  });
  const cells = () => storedPackageRows(loadGenerationTasks())[0]?.cells;
  expect(cells()).toMatchObject({ white_bg: { state: 'unsaved' }, sku_images: { state: 'failed' } });
  await expect
    .poll(() => manifest())
    .toMatchObject({
      steps: [
        { status: 'failed', task_ids: ['white'], files: [], points_actual: 0.8 },
        { status: 'failed', task_ids: ['sku1'], files: saving.saved },
      ],
    });

  const unsaved = loadGenerationTasks().find(({ taskId }) => taskId === 'white');
  const details = { ...unsaved?.details, 已保存路径: '/white.png' };
  patchGenerationTask(unsaved?.id ?? '', { status: '已完成', details });
  expect(cells()).toMatchObject({ white_bg: { state: 'done' } });
  await run(order, api);
  expect(sent).toEqual(['white', 'sku1', 'sku3', 'sku3']);
  await expect.poll(() => manifest().summary).toMatchObject({ status: 'success', total_files: 3 });
  expect(written['/out/杯']?.[1]?.content).toMatch(/\[成功\] 白底图生成：1 张\n\[成功\] SKU 图片：2 张/);
});

test('after a restart, a package whose reply was lost is shown, reported and not ordered again', async () => {
  const submitWhiteBgGpt = async (_: unknown, beforeSend: () => void) => {
    beforeSend();
    return {};
  };
  const api = { submitWhiteBgGpt } as unknown as SkuImageApi;
  await run(onlyWhite, api);
  const cell = () => storedPackageRows(loadGenerationTasks())[0]?.cells.white_bg?.state;
  keepReports();
  await expect.poll(() => manifest().steps).toMatchObject([{ status: 'running' }]);
  expect(cell()).toBe('recovering');
  const [picture] = productItemsFromFiles([new File([], 'cup.png', { lastModified: 1 })]);
  const again = { ...onlyWhite, products: picture ? [{ ...picture, name: '杯' }] : [] };
  expect(planOf(again).isUnderWay).toBe(true);

  const end = { status: '生成失败', message: '内容未通过审核', taskId: 'white' } as const;
  patchGenerationTask(loadGenerationTasks()[0]?.id ?? '', { ...end, generationSubmissionState: undefined });
  await expect.poll(() => manifest().steps).toMatchObject([{ status: 'failed', task_ids: ['white'] }]);
  expect(cell()).toBe('failed');
});

test.each(['legacy', 'image_gpt_2_5'] as const)(
  'with %s, 重新生成 waits while the package uploads the photo of the failed picture',
  async (engine) => {
    const form: PackageOrder = { ...onlyWhite, engine };
    const payload = { model: 'image_gpt', business_mode: 'domestic', client_request_id: 'failed' };
    const failed = aTask({
      page: 'product_package',
      status: '生成失败',
      outputDir: '/out',
      regenerateRequest: { submitMethod: 'generation', payload },
      details: { pictureKey: keysOf(form)[0] ?? '' },
    });
    upsertGenerationTask(failed);
    vi.stubGlobal('orvanta', { productPackagePrepareDirectory: () => new Promise(() => {}) });
    void runLegacyPackage({} as SkuImageApi, form, picturesOf(form), new PackageProgress());
    const replay = replayTask(failed, {} as ApiClient, { access_token: 't', actor_user_id: 1001 });
    await expect(replay).rejects.toThrow('这张图片正在重新生成');
  },
);

test('pictures that their folder did not take are saved into their package in the root that the form shows', () => {
  const details = { packageRootDir: '/media/stick/杯_1', packageStep: 'white_bg' };
  expect(folderWithin('/home/out', aTask({ details }))).toBe('/home/out/杯_1/白底图');
});

test('a pasted picture without a name gets one that can be uploaded', () => {
  const [item] = productItemsFromFiles([new File(['x'], '', { type: 'image/jpeg' })]);
  expect([item?.file.name, item && productDisplayName(item)]).toEqual([
    expect.stringMatching(/^pasted-image-\d+-1\.jpg$/),
    expect.stringMatching(/^pasted-image-\d+-1$/),
  ]);
});

/** The finished records of a product's white background and its two packs. */
function aPackage(name: string): GenerationTask[] {
  const memberIds = [0, 1, 2].map((index) => `${name}-${index}`);
  const place = { batchId: 'b', createdAt: '', folder: `/out/${name}`, memberIds };
  return picturesOf(order).map((picture, index) => {
    const task = packageTask(order, { ...picture, name }, memberIds[index] ?? '', place);
    const details = { ...task.details, 已保存路径: `/${task.id}.png` };
    return { ...task, taskId: `task-${task.id}`, status: '已完成', chargedPoints: '0.8', details };
  });
}

test('reports: a regenerated picture counts for its step, and an incomplete or running package stops no other', async () => {
  const [failed, ...packs] = aPackage('杯');
  const { packageTaskIds: _, ...details } = failed?.details ?? {};
  const regenerated: GenerationTask = {
    ...aTask(failed),
    id: 'again',
    details: { ...details, 已保存路径: '/again.png' },
    createdAt: '2099-01-01T00:00:00Z',
  };
  const [running, ...others] = aPackage('壶');
  const said = await rewritePackageReports([
    {
      ...aTask(failed),
      status: '生成失败',
      details: { ...failed?.details, 已保存路径: '' },
      // Chosen on its card, outside of the package.
      outputDir: '/home/user/Desktop',
    },
    ...packs,
    ...aPackage('盘').slice(1),
    { ...aTask(running), status: '生成中' },
    ...others,
    regenerated,
  ]);
  expect(said).toBe(
    '已按 1 个商品的实际任务和保存结果更新报告；仍在处理中，稍后更新：壶；子任务记录不完整，保留原报告：盘',
  );
  expect(Object.keys(written)).toEqual(['/out/杯']);
  expect(manifest()).toMatchObject({
    steps: [
      { type: 'white_bg', status: 'success', files: ['/again.png'] },
      { type: 'sku_images', status: 'success', points_actual: 1.6 },
    ],
    summary: { status: 'success', total_files: 3 },
  });
});

test('a report that could not be written is told beside those that were, and written at the next start', async () => {
  for (const task of [...aPackage('杯'), ...aPackage('壶')]) upsertGenerationTask(task);
  const write = orvanta.productPackageWriteFiles;
  orvanta.productPackageWriteFiles = async (request) => {
    if (request.outputDir === '/out/杯') throw new Error('EACCES');
    return write(request);
  };
  let failure: unknown;
  const stop = keepLegacyReports('domestic', (told) => {
    failure = told;
  });
  await expect.poll(() => Object.keys(written)).toEqual(['/out/壶']);
  await expect.poll(() => String(failure)).toContain('EACCES');
  stop();
  orvanta.productPackageWriteFiles = write;
  keepReports();
  await expect.poll(() => manifest('/out/杯').summary).toMatchObject({ total_files: 3 });
});

test.each<[string, (all: GenerationTask[]) => GenerationTask[]]>([
  ['记录不完整', (all) => all.slice(1)],
  ['仍在处理中', (all) => all.map((task) => ({ ...task, status: '待保存结果' }))],
  ['无需写入', (all) => all.map((task) => ({ ...task, taskId: undefined, status: '已取消生成' }))],
])('writes no report: %s', async (words, records) => {
  expect(await rewritePackageReports(records(aPackage('杯'))).catch(String)).toContain(words);
  expect(written).toEqual({});
});
