import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { ProductPackageFile } from '../../../contracts/bridge/resultChannels';
import type { ApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  loadGenerationTasks,
  patchGenerationTask,
  upsertGenerationTask,
} from '../../tasks/records/generationTaskStore';
import { replayTask } from '../../tasks/replay/replayTask';
import { aTask } from '../../tasks/testing/aTask';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import type { SkuImageApi } from '../sku/skuImageRequest';
import { beginPackageGeneration, type PackageRunners } from './beginPackageGeneration';
import { isSamePackageBatchPending } from './isSamePackageBatchPending';
import {
  emptyPackageForm,
  type PackageOrder,
  productDisplayName,
  productItemsFromFiles,
} from './PackageForm';
import { initialPackageRows } from './PackageProductRow';
import { PackageProgress } from './PackageProgress';
import { packageDraftFingerprint, packagePictureKeys } from './packageDraftFingerprint';
import { packageFolderBaseName } from './packageFiles';
import { isPackageQuoteSetComplete } from './packageJournals';
import { buildPackageChildTasks } from './packageTasks';
import { rewritePackageReports } from './rewritePackageReports';
import { runLegacyPackage } from './runLegacyPackage';

vi.mock('../../api/uploads/uploads', () => ({
  uploadFiles: async (_: unknown, files: File[]) => files.map(({ name }) => `https://files.example/${name}`),
}));

const order: PackageOrder = {
  ...emptyPackageForm,
  businessMode: 'domestic',
  outputRoot: '/out',
  operator: '',
  products: [{ id: 'p', name: '杯', file: new File([], 'cup.png') }],
  main_images: { ...emptyPackageForm.main_images, enabled: false },
  detail_images: { ...emptyPackageForm.detail_images, enabled: false },
  sku_images: { ...emptyPackageForm.sku_images, enabled: true, presets: [1, 3] },
};

let files: ProductPackageFile[];
let saving: ReturnType<typeof fakeSaving>;
const manifest = () => JSON.parse(files[0]?.content ?? '');
beforeEach(() => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1001 });
  files = [];
  saving = fakeSaving({
    productPackagePrepareDirectory: async () => ({ ok: true, outputDir: '/out/杯' }),
    productPackageWriteFiles: async (request: { files: ProductPackageFile[] }) => {
      files = request.files;
      return { ok: true, written: files.map(({ relativePath }) => relativePath) };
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

test('the fingerprint keeps its stored form', () => {
  expect(packageDraftFingerprint(123)).toBe('v1:3:7238631b:b866cd5');
});

const { white_bg: white, sku_images: sku } = order;
test.each<[Partial<PackageOrder>, boolean]>([
  [{ sku_images: { ...sku, presets: [3], hasCustom: true, custom: '7' } }, true],
  [{ sku_images: { ...sku, resolution: '4K' }, white_bg: { ...white, enabled: false } }, true],
  [{ sku_images: { ...sku, templateId: 'white_background' } }, false],
  [{ engine: 'image_gpt_2_5' }, false],
])('an order changed by %j asks for the three-pack again: %s', (changes, isSame) => {
  const threePack = packagePictureKeys(order).at(-1);
  expect(packagePictureKeys({ ...order, ...changes }).includes(threePack ?? '')).toBe(isSame);
});

test('a step that could not be saved and one with a refused quantity fail, and keep what was paid for', async () => {
  const submit = async (body: { sku_quantity?: number }, beforeSend: () => void) => {
    if (body.sku_quantity === 3) throw new Error('余额不足');
    beforeSend();
    const name = body.sku_quantity ? 'sku' : 'white';
    return {
      task_id: name,
      status: 'completed',
      charged_points: 0.8,
      result_urls: [`https://r.test/${name}`],
    };
  };
  saving.refuse('https://r.test/white');
  const progress = new PackageProgress();
  const api = { submitGeneration: submit, submitWhiteBgGpt: submit } as unknown as SkuImageApi;
  await runLegacyPackage(api, order, () => progress.begin([]));

  expect(manifest().steps).toMatchObject([
    { status: 'failed', task_ids: ['white'], files: [], points_actual: 0.8 },
    { status: 'failed', task_ids: ['sku'], files: saving.saved, points_actual: 0.8 },
  ]);
  expect(files[1]?.content).toMatch(/\[失败\] 白底图生成：.+\n\[失败\] SKU 图片：.+\n.*SKU 图：1 张/s);
  expect(progress.getState().message).toEqual({
    text: '素材包有 2 个任务失败，其余任务已继续执行',
    tone: 'error',
  });
});

test.each<[Partial<GenerationTask>, object, string]>([
  [
    { status: '已完成', details: { 已保存路径: '/white.png' } },
    { status: 'success', files: ['/white.png'] },
    'done',
  ],
  [{ status: '生成失败', message: '内容未通过审核' }, { status: 'failed', files: [] }, 'failed'],
])('a step whose reply was lost follows the recovery to %j', async (end, step, state) => {
  const submitWhiteBgGpt = async (_: unknown, beforeSend: () => void) => {
    beforeSend();
    return {};
  };
  const white = { ...order, sku_images: emptyPackageForm.sku_images };
  const progress = new PackageProgress();
  const cell = () => progress.getState().rows[0]?.cells.white_bg?.state;
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  await runLegacyPackage({ submitWhiteBgGpt } as unknown as SkuImageApi, white, () =>
    progress.begin(initialPackageRows(white)),
  );
  expect([cell(), manifest().steps[0].status]).toEqual(['recovering', 'running']);

  const recovered = { ...end, taskId: 'white', generationSubmissionState: undefined };
  patchGenerationTask(loadGenerationTasks()[0]?.id ?? '', recovered);
  await vi.advanceTimersByTimeAsync(5_000);
  expect([cell(), manifest().steps]).toMatchObject([state, [{ ...step, task_ids: ['white'] }]]);
});

test.each(['legacy', 'image_gpt_2_5'] as const)(
  'with %s, 重新生成 waits while the package uploads the photo of the failed picture',
  async (engine) => {
    const white: PackageOrder = { ...order, engine, sku_images: { ...order.sku_images, enabled: false } };
    const { resolution, ratio } = white.white_bg;
    const tier = { value: resolution, disabled: false, aspectRatioSizes: { [ratio]: '1024x1024' } };
    const runner = { capability: { available: true, resolutionOptions: [tier] } };
    const runners = { white_bg: runner } as unknown as PackageRunners;
    const api = {} as SkuImageApi;
    const payload = { model: 'image_gpt', business_mode: 'domestic', client_request_id: 'failed' };
    const failed = aTask({
      page: 'product_package',
      status: '生成失败',
      outputDir: '/out',
      regenerateRequest: { submitMethod: 'generation', payload },
      details: { pictureKey: packagePictureKeys(white)[0] ?? '' },
    });
    upsertGenerationTask(failed);

    vi.stubGlobal('orvanta', { productPackagePrepareDirectory: () => new Promise(() => {}) });
    void (engine === 'legacy'
      ? runLegacyPackage(api, white, () => new PackageProgress().begin([]))
      : beginPackageGeneration({ api, runners, assertCurrent() {}, onPriced() {} }, white));

    const replay = replayTask(failed, {} as ApiClient, { access_token: 't', actor_user_id: 1001 });
    await expect(replay).rejects.toThrow('这张图片正在重新生成');
  },
);

test('a pasted picture without a name gets one that can be uploaded', () => {
  const [item] = productItemsFromFiles([new File(['x'], '', { type: 'image/jpeg' })]);
  expect([item?.file.name, item && productDisplayName(item)]).toEqual([
    expect.stringMatching(/^pasted-image-\d+-1\.jpg$/),
    expect.stringMatching(/^pasted-image-\d+-1$/),
  ]);
});

function children(): GenerationTask[] {
  const products = [{ id: 'p', name: '杯', url: 'https://files.example/cup.png', outputDir: '/out/杯' }];
  return buildPackageChildTasks(order, { batchId: 'b', createdAt: '', products, skuReferenceUrls: [] });
}

const finished = (task: GenerationTask): GenerationTask => ({
  ...task,
  taskId: `task-${task.id}`,
  status: '已完成',
  chargedPoints: '0.8',
  generationTerminalReceipt: {} as GenerationTask['generationTerminalReceipt'],
  details: { ...task.details, 已保存路径: `/${task.id}.png` },
});
const cancelled = (task: GenerationTask): GenerationTask => ({ ...task, status: '已取消生成' });

test('a priced set must hold every unsent request of its packages', () => {
  const all = children();
  expect(isPackageQuoteSetComplete(all, all)).toBe(true);
  expect(isPackageQuoteSetComplete(all.slice(1), all)).toBe(false);
  expect(isPackageQuoteSetComplete(all.slice(1), all.slice(1))).toBe(false);
});

test.each<[Partial<PackageOrder>, boolean]>([
  [{}, true],
  [{ outputRoot: '/elsewhere' }, false],
  [{ white_bg: { ...order.white_bg, resolution: '2K' } }, false],
  [{ sku_images: { ...order.sku_images, presets: [1] } }, false],
])('an open batch without a fingerprint, compared with the form changed by %j', (changes, isSame) => {
  const all = children();
  expect(isSamePackageBatchPending({ ...order, ...changes }, all.slice(1), all)).toBe(isSame);
});

test('a cancelled request beside finished ones fails its step, and the report is written', async () => {
  await rewritePackageReports(
    children().map((task, index) => (index === 0 ? cancelled(task) : finished(task))),
    [],
  );
  expect(manifest()).toMatchObject({
    steps: [
      { type: 'white_bg', status: 'failed', points_actual: null },
      { type: 'sku_images', status: 'success', points_actual: 1.6 },
    ],
    summary: { status: 'partial_failed', total_files: 2 },
  });
});

test.each<[string, (all: GenerationTask[]) => [GenerationTask[], GenerationTask[]]]>([
  ['记录不完整', (all) => [all.slice(1).map(finished), []]],
  ['仍在处理中', (all) => [all, all]],
  ['仍在处理中', (all) => [all.map((task) => ({ ...finished(task), status: '待保存结果' })), all]],
  ['无需写入', (all) => [all.map(cancelled), []]],
])('writes no report: %s', async (words, records) => {
  expect(await rewritePackageReports(...records(children())).catch(String)).toContain(words);
  expect(files).toEqual([]);
});
