// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../contracts/errors/ApiRequestError';
import { transportError } from '../../contracts/errors/transportError';
import type { ImageModelId } from '../../contracts/values/imageModels';
import capabilities from '../../service/capabilities/generation-v2.json';
import { openTestPage } from '../api/testing/openTestPage';
import { beginAccountScope } from '../base/accountScope';
import { surroundings } from '../base/surroundings';
import type { SettingsOffer } from '../forms/batch/restoredSettings';
import { loadGenerationTasks, patchGenerationTask } from '../tasks/records/generationTaskStore';
import { fakeSaving } from '../tasks/testing/fakeSaving';
import { aLookup, aReceipt, imageCalls } from '../tasks/testing/imageCalls';
import type { Message } from '../ui/Tone';
import { useBuyerShow } from './buyer-show/useBuyerShow';
import type { ProductPageProps } from './ProductPageProps';
import { skuModelChange } from './sku/SkuForm';
import { useSkuImages } from './sku/useSkuImages';

vi.mock('../api/uploads/uploads', () => ({
  uploadFiles: async (_: unknown, files: File[]) => files.map(({ name }) => `https://files.example/${name}`),
}));

const session = { access_token: 't', actor_user_id: 1 };
const productFile = new File(['cup'], 'cup.png', { type: 'image/png' });
const reference = new File(['shelf'], 'shelf.png', { type: 'image/png' });
const references = [reference, new File(['plant'], 'plant.png', { type: 'image/png' })];

interface Form {
  submitLabel: string;
  obstacle: string;
  generate(): void;
  fillIn(): unknown;
  form?: object;
  field?(name: 'productName'): { onChange(text: string): void };
  setWantsComment?(wanted: boolean): void;
  change?(changes: object): void;
  chooseModel?(model: ImageModelId): void;
  choosePhoto?(slot: 'productFile' | 'referenceFile', files: readonly File[]): void;
  chooseProduct?(files: readonly File[]): void;
  chooseReferences?(files: readonly File[]): void;
  status?: Message;
  offer?: SettingsOffer;
}

let page: Form;

function SkuForm(props: ProductPageProps) {
  const form = useSkuImages(props);
  const fillIn = () => form.change({ productFile, model: 'image_gpt_2_5', outputDir: '/out' });
  page = { ...form, status: form.message, fillIn };
  return null;
}

function BuyerShowForm(props: ProductPageProps) {
  const form = useBuyerShow(props);
  const fillIn = () => {
    form.change({ productFile, productName: '杯子' });
    return form.chooseFolder();
  };
  page = { ...form, fillIn };
  return null;
}

let api: ReturnType<typeof imageCalls>;
let root: Root;
const pass = (milliseconds: number) =>
  act(async () => void (await vi.advanceTimersByTimeAsync(milliseconds)));
const use = (step: () => unknown) => act(async () => void (await step()));

async function openPage(Page: typeof SkuForm): Promise<void> {
  root = createRoot(document.createElement('div'));
  await act(async () =>
    root.render(<Page title="" businessMode="domestic" apiClient={api as never} session={session} />),
  );
  await pass(100);
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  openTestPage();
  beginAccountScope(session);
  fakeSaving({ selectDirectory: async () => '/out' });
  api = imageCalls(capabilities);
});
afterEach(async () => {
  await act(async () => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ['SKU', SkuForm],
  ['买家秀', BuyerShowForm],
])('after a restart, the empty form of %s continues what was never sent', async (_, Page) => {
  api.quoteGenerationV2.mockRejectedValue(new ApiRequestError(503, {}));
  await openPage(Page);
  await use(() => page.fillIn());
  await use(() => page.generate());
  await pass(3_000);
  await act(async () => root.unmount());

  api.quoteGenerationV2.mockResolvedValue({ estimated_points: 1 } as never);
  openTestPage(surroundings.storage);
  beginAccountScope(session);
  await openPage(Page);
  expect(page).toMatchObject({ submitLabel: '继续生成', obstacle: '' });
  await use(() => page.generate());
  await pass(3_000);
  expect(api.submitGenerationV2).toHaveBeenCalledOnce();
  expect(page.submitLabel).not.toBe('继续生成');
});

test('after a restart, the photo of a set that is being made brings its settings back', async () => {
  await openPage(BuyerShowForm);
  await use(() => page.fillIn());
  await use(() => page.change?.({ style: 'outfit', scene: '窗边', referenceFile: reference }));
  await use(() => page.setWantsComment?.(false));
  await use(() => page.generate());
  await pass(3_000);
  await act(async () => root.unmount());

  openTestPage(surroundings.storage);
  beginAccountScope(session);
  await openPage(BuyerShowForm);
  await use(() => page.change?.({ productName: '杯子' }));
  await use(() => page.choosePhoto?.('productFile', [productFile]));
  expect(page).toMatchObject({ wantsComment: false, status: { text: '买家参考图需要重新选择' } });
  // Whether a comment is wanted changes no picture.
  await use(() => page.setWantsComment?.(true));
  expect(page.status?.text).toBe('买家参考图需要重新选择');
  await use(() => page.choosePhoto?.('referenceFile', [reference]));
  expect(page).toMatchObject({
    form: { productName: '杯子', style: 'outfit', scene: '窗边' },
    offer: { text: '已恢复上次的设置' },
    obstacle: expect.stringContaining('正在处理'),
  });
  await use(() => page.change?.({ resolution: '1K' }));
  await use(() => page.choosePhoto?.('productFile', [productFile]));
  expect(page).toMatchObject({ form: { resolution: '1K' } });
});

test('after a new sign-in, what was typed is there for its account, and not what an order has brought back', async () => {
  const signInAs = async (actor_user_id: number) => {
    await act(async () => root.unmount());
    beginAccountScope({ actor_user_id });
    await openPage(BuyerShowForm);
  };
  await openPage(BuyerShowForm);
  await use(() => page.fillIn());
  await use(() => page.field?.('productName').onChange('陶瓷杯'));
  await use(() => page.change?.({ style: 'outfit' }));
  await use(() => page.generate());
  await pass(3_000);
  await signInAs(2);
  expect(page.form).toMatchObject({ productName: '' });
  await signInAs(1);
  expect(page.form).toMatchObject({ productName: '陶瓷杯', style: 'real_user_photo' });
  await use(() => page.choosePhoto?.('productFile', [productFile]));
  expect(page.form).toMatchObject({ productName: '陶瓷杯', style: 'outfit' });

  openTestPage(surroundings.storage);
  await signInAs(1);
  await use(() => page.choosePhoto?.('productFile', [productFile]));
  expect(page.form).toMatchObject({ productName: '陶瓷杯' });
  await signInAs(1);
  expect(page.form).toMatchObject({ productName: '' });
});

test('after a restart, the photo of SKU pictures brings their settings back, also when their model was chosen first', async () => {
  const submitGeneration = vi.fn(async () => Promise.reject(new ApiRequestError(402, {})));
  submitGeneration.mockResolvedValueOnce({ task_id: 'sku', status: 'running' } as never);
  Object.assign(api, { submitGeneration });
  const model = 'image_vessa2_5';
  const ordered = { ...skuModelChange(model), resolution: '4K', presets: [1, 2] };
  await openPage(SkuForm);
  await use(() => page.fillIn());
  await use(() => page.change?.(ordered));
  await use(() => page.chooseReferences?.(references));
  await use(() => page.generate());
  await pass(3_000);
  // Who takes a reference away has not lost it.
  await use(() => page.change?.({ referenceFiles: [reference] }));
  expect(page.status?.text).toBe('');
  await use(() => page.change?.({ referenceFiles: references }));
  // A further quantity in another style doesn't give up the first ones.
  submitGeneration.mockResolvedValueOnce({ task_id: 'sku-5', status: 'running' } as never);
  await use(() => page.change?.({ presets: [5], templateId: 'white_background' }));
  await use(() => page.generate());
  await pass(3_000);
  const further = loadGenerationTasks().find(({ taskId }) => taskId === 'sku-5');
  await use(() => patchGenerationTask(further?.id ?? '', { status: '已完成' }));
  await pass(1_000);
  await act(async () => root.unmount());

  openTestPage(surroundings.storage);
  beginAccountScope(session);
  await openPage(SkuForm);
  await use(() => page.chooseModel?.(model));
  await use(() => page.chooseProduct?.([productFile]));
  expect(page).toMatchObject({ form: ordered, status: { text: '风格参考图需要重新选择' } });
  await use(() => page.chooseReferences?.(references.toReversed()));
  expect(page).toMatchObject({
    form: ordered,
    offer: { text: '已恢复上次的设置' },
    status: { text: '本次只生成 1 张，其余 1 张不重复生成' },
  });
  await use(() => page.change?.({ resolution: '1K' }));
  await use(() => page.chooseProduct?.([productFile]));
  expect(page).toMatchObject({ form: { resolution: '1K' } });
});

test.each([true, false])('a continued set gets a comment as the form says now: %s', async (isWanted) => {
  const generateContentPackage = vi.fn(async () => ({ body: '很喜欢' }));
  Object.assign(api, { generateContentPackage });
  api.quoteGenerationV2.mockRejectedValue(new ApiRequestError(503, {}));
  await openPage(BuyerShowForm);
  await use(() => page.fillIn());
  await use(() => page.setWantsComment?.(!isWanted));
  await use(() => page.generate());
  await pass(3_000);
  expect(page.submitLabel).toBe('继续生成');

  api.quoteGenerationV2.mockResolvedValue({ estimated_points: 1 } as never);
  await use(() => page.setWantsComment?.(isWanted));
  await use(() => page.generate());
  await pass(3_000);
  expect(api.submitGenerationV2).toHaveBeenCalledOnce();
  expect(generateContentPackage).toHaveBeenCalledTimes(isWanted ? 1 : 0);
});

test('the SKU form no longer warns of a lost reply once the pictures are there', async () => {
  const submitGeneration = async (_: object, beforeSend: () => void) => {
    beforeSend();
    throw transportError('network_error');
  };
  Object.assign(api, { submitGeneration });
  await openPage(SkuForm);
  await use(() => page.fillIn());
  await use(() => page.change?.({ model: 'image_gpt' }));
  await use(() => page.generate());
  await pass(3_000);
  expect(page.status?.text).toContain('请勿重复提交');

  const found = { taskId: 'image_1', generationSubmissionState: undefined, status: '已完成' } as const;
  await use(() => patchGenerationTask(loadGenerationTasks()[0]?.id ?? '', found));
  expect(page.status?.text).toBe('图片已生成过，再次生成会重新扣点');
});

test('of a buyer show that the service lists late, the form says only that it is being made', async () => {
  api.submitGenerationV2.mockImplementationOnce(async (order, beforeSend) => {
    beforeSend?.(order as never);
    throw transportError('network_error');
  });
  let isListed = false;
  api.lookupGenerationV2Request.mockImplementation(async (id: string) =>
    isListed ? aLookup(id, 'accepted', aReceipt(id)) : aLookup(id, 'not_found'),
  );
  api.queryTask.mockImplementation(async (taskId: string) => aReceipt(taskId.slice('v2_'.length)));
  await openPage(BuyerShowForm);
  await use(() => page.fillIn());
  await use(() => page.generate());
  await pass(400_000);
  expect(page).toMatchObject({ obstacle: '', status: { text: '' } });
  isListed = true;
  await pass(600_000);
  expect(page).toMatchObject({ obstacle: expect.stringContaining('正在处理'), status: { text: '' } });
});

test('that a buyer show has failed is said by its card alone', async () => {
  const end = { status: 'failed', terminal: true, charged_points: 0, data: { status: 3 } };
  api.queryTask.mockImplementation(async (taskId) => aReceipt(taskId.slice('v2_'.length), end));
  await openPage(BuyerShowForm);
  await use(() => page.fillIn());
  await use(() => page.generate());
  await pass(10_000);
  expect(loadGenerationTasks()).toMatchObject([{ status: '生成失败', message: '生成失败' }]);
  expect(page.status?.text).toBe('');
});
