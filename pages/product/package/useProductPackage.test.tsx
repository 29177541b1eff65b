// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { transportError } from '../../../contracts/errors/transportError';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { wait } from '../../base/wait';
import { loadGenerationTasks, patchGenerationTask } from '../../tasks/records/generationTaskStore';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { imageCalls } from '../../tasks/testing/imageCalls';
import { emptyPackageForm } from './PackageForm';
import { type ProductPackage, useProductPackage } from './useProductPackage';

vi.mock('../../api/uploads/uploads', () => ({
  uploadFiles: async (_: unknown, files: File[]) => files.map(({ name }) => `https://files.example/${name}`),
}));

const session = { access_token: 't', actor_user_id: 1 };
let page: ProductPackage;
let root: Root;
function Page({ api }: { api: ReturnType<typeof imageCalls> }) {
  page = useProductPackage({ title: '', businessMode: 'domestic', apiClient: api as never, session });
  return null;
}

const pass = (milliseconds: number) =>
  act(async () => void (await vi.advanceTimersByTimeAsync(milliseconds)));
const use = (step: () => unknown) => act(async () => void (await step()));

/** The page with main pictures and white backgrounds of some products on Vessa 3.5. */
async function openPage(productCount: number) {
  const api = imageCalls(capabilities);
  await act(async () => root.render(<Page api={api} />));
  await pass(100);
  const names = Array.from({ length: productCount }, (_, index) => `商品${index}.png`);
  await use(() =>
    page.addProducts(names.map((name) => new File([name], name, { type: 'image/png', lastModified: 1 }))),
  );
  await use(() => page.changeStep('detail_images', { enabled: false }));
  await use(() => page.changeEngine('image_gpt_2_5'));
  await use(page.chooseRoot);
  return api;
}

async function restart(api: ReturnType<typeof imageCalls>) {
  await act(async () => root.unmount());
  openTestPage(surroundings.storage);
  beginAccountScope(session);
  root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Page api={api} />));
  await pass(100);
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  openTestPage();
  beginAccountScope(session);
  fakeSaving({
    selectDirectory: async () => '/out',
    productPackagePrepareDirectory: async (folder: { parentDir: string; folderName: string }) => ({
      outputDir: `${folder.parentDir}/${folder.folderName}`,
    }),
    productPackageWriteFiles: async () => ({ written: [] }),
  });
  root = createRoot(document.createElement('div'));
});
afterEach(async () => {
  await act(async () => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a product renamed while ten are being sent stops none, and is the only one that the next press asks for', async () => {
  const api = await openPage(10);
  await use(() => page.changeStep('white_bg', { enabled: false }));
  const accept = api.submitGenerationV2.getMockImplementation();
  api.submitGenerationV2.mockImplementation(async (body, beforeSend) => {
    const reply = await accept?.(body, beforeSend);
    await wait(2_000);
    return reply as never;
  });
  await use(page.start);
  await pass(1_000);
  expect(api.submitGenerationV2.mock.calls.length).toBeLessThan(10);
  const rename = (name: string) =>
    page.edit((form) => ({
      ...form,
      products: form.products.map((item, index) => (index === 9 ? { ...item, name } : item)),
    }));
  await use(() => rename('保温杯'));
  await pass(10_000);
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(10);
  expect(page.next).toMatchObject({
    fileCount: 4,
    note: '本次只生成 4 个文件，其余 36 个不重复生成；改过名的商品会作为新商品生成并扣点',
  });
  await use(() => rename('商品9'));
  expect(page.next.obstacle).toBe('这批商品正在处理，结果会自动更新');
  await use(() => page.addProducts([new File(['新品'], '新品.png', { type: 'image/png', lastModified: 1 })]));
  expect(page).toMatchObject({ message: { text: '' }, next: { fileCount: 4 } });
});

test('a photo that was added twice is one product, in the number of files too', async () => {
  await openPage(2);
  await use(() =>
    page.addProducts([new File(['商品0.png'], '商品0.png', { type: 'image/png', lastModified: 1 })]),
  );
  expect(page.next).toMatchObject({ fileCount: 10, note: '本次只生成 10 个文件，其余 5 个不重复生成' });
});

test('what a refused press asked for is forgotten once the form has changed', async () => {
  const api = await openPage(1);
  await use(() => page.changeStep('main_images', { resolution: '4K', ratio: '1:3' }));
  await use(page.start);
  await pass(2_000);
  expect(page.message.text).toBe('主图：当前档位不支持 1:3，请重新选择比例');
  await use(() => page.changeStep('main_images', { ratio: '1:1' }));
  expect(page.message.text).toBe('');
  expect(api.submitGenerationV2).not.toHaveBeenCalled();
});

test('why a press is refused goes before that the last order was not sent', async () => {
  const api = await openPage(1);
  await use(() => {
    page.start();
    page.changeStep('main_images', { resolution: '4K', ratio: '1:3' });
  });
  await pass(2_000);
  expect(page.message.reason).toBe('outdated');
  await use(page.start);
  await pass(2_000);
  expect(page.message.text).toBe('主图：当前档位不支持 1:3，请重新选择比例');
  expect(api.submitGenerationV2).not.toHaveBeenCalled();
});

test('after a restart, pictures that were never sent are continued without their photos', async () => {
  const api = await openPage(2);
  api.quoteGenerationV2.mockRejectedValue(new ApiRequestError(503, {}));
  await use(page.start);
  await pass(3_000);
  api.quoteGenerationV2.mockResolvedValue({ estimated_points: 1 } as never);
  await restart(api);
  expect(page.next).toMatchObject({ isContinued: true, fileCount: 10 });
  Object.assign(orvanta, { selectDirectory: async () => '/other' });
  await use(page.chooseRoot);
  await use(page.start);
  await pass(3_000);
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(4);
  expect(page.next.isContinued).toBe(false);
  const folders = Object.values(page.runners).flatMap(({ pending }) => pending.map((task) => task.outputDir));
  expect(folders).toEqual(Array(4).fill(expect.stringMatching(/^\/other\/商品\d_[^/]+\/(主图|白底图)$/)));
  expect(page.rows.map(({ outputDir }) => outputDir.split('/')[1])).toEqual(['other', 'other']);
});

test('after a refused price, the next press makes the packages in the root that the form shows then', async () => {
  const api = await openPage(1);
  api.quoteGenerationV2.mockRejectedValueOnce(new ApiRequestError(503, {}));
  await use(page.start);
  await pass(3_000);
  expect(page.next.isContinued).toBe(true);
  Object.assign(orvanta, { selectDirectory: async () => '/other' });
  await use(page.chooseRoot);
  await use(page.start);
  await pass(3_000);
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(2);
  const journals = Object.values(page.runners).flatMap(({ pending }) => pending);
  expect(journals.map(({ outputDir }) => outputDir.split('/')[1])).toEqual(['other', 'other']);
});

test('after a refused price, a product keeps its folder, also if all that is ordered has other settings', async () => {
  const api = await openPage(1);
  api.quoteGenerationV2.mockRejectedValueOnce(new ApiRequestError(503, {}));
  await use(page.start);
  await pass(3_000);
  const folders = () => loadGenerationTasks().map(({ details }) => details?.packageRootDir);
  const [first] = folders();
  await use(() => page.changeStep('white_bg', { enabled: false }));
  await use(() => page.changeStep('main_images', { resolution: '2K' }));
  await use(page.start);
  await pass(3_000);
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(1);
  expect(folders()).toEqual(Array(3).fill(first));
});

test('after a restart, the same photos take over settings and names of an unfinished order', async () => {
  const api = await openPage(2);
  const photo = (name: string) => new File([name], name, { type: 'image/png', lastModified: 1 });
  await use(() => page.changeStep('white_bg', { productType: '厨房用品' }));
  await use(() => page.changeStep('sku_images', { enabled: true }));
  await use(() => page.addReferences([photo('style.png')]));
  await use(() =>
    page.edit((form) => ({
      ...form,
      products: form.products.map((item) => ({ ...item, name: `杯${item.name}` })),
    })),
  );
  api.submitGenerationV2.mockRejectedValueOnce(new ApiRequestError(402, {}, '余额不足'));
  await use(page.start);
  await pass(5_000);
  await restart(api);
  await use(() => page.addProducts([photo('新品.png')]));
  await use(() => page.addProducts([photo('商品0.png')]));
  await use(() => page.addProducts([photo('商品1.png')]));
  await use(() => page.edit((form) => ({ ...form })));
  expect(page.message.text).toBe('SKU 风格参考图需要重新选择');
  await use(() => page.addReferences([photo('style.png')]));
  expect(page.message.text).toBe('');
  expect(page.form).toMatchObject({
    engine: 'image_gpt_2_5',
    products: [{ name: '新品' }, { name: '杯商品0' }, { name: '杯商品1' }],
    white_bg: { productType: '厨房用品' },
    detail_images: { enabled: false },
  });
  await use(page.start);
  await pass(5_000);
  // Six pictures, one of them refused at first, and three of the new product.
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(10);
});

test('after a restart, one photo gets back each of its names, also when it is chosen several times', async () => {
  const api = await openPage(1);
  const photo = () => new File(['商品0.png'], '商品0.png', { type: 'image/png', lastModified: 1 });
  await use(() => page.addProducts([photo()]));
  const rename = (item: object, index: number) => ({ ...item, name: ['500ml', '1000ml'][index] });
  await use(() => page.edit((form) => ({ ...form, products: form.products.map(rename) as never })));
  api.submitGenerationV2.mockRejectedValueOnce(new ApiRequestError(402, {}, '余额不足'));
  await use(page.start);
  await pass(5_000);
  await restart(api);
  for (let time = 0; time < 3; time += 1) await use(() => page.addProducts([photo()]));
  // Chosen once too often, it is no new product that would be paid for.
  expect(page.form.products.map(({ name }) => name)).toEqual(['500ml', '1000ml', '500ml']);
});

test('after a restart, the photos of each order bring its settings back', async () => {
  const api = await openPage(0);
  const photo = (name: string) => new File([name], name, { type: 'image/png', lastModified: 1 });
  async function order(names: Record<string, string>): Promise<void> {
    await use(() => page.clearProducts());
    await use(() => page.addProducts(Object.keys(names).map(photo)));
    const products = page.form.products.map((item) => ({ ...item, name: names[item.file.name] ?? '' }));
    await use(() => page.edit((form) => ({ ...form, products })));
    api.submitGenerationV2.mockRejectedValueOnce(new ApiRequestError(402, {}, '余额不足'));
    await use(page.start);
    await pass(5_000);
  }
  const choose = async (...names: string[]) => {
    await use(() => page.clearProducts());
    for (const name of names) await use(() => page.addProducts([photo(name)]));
  };
  await use(() => page.changeStep('white_bg', { productType: '陶瓷' }));
  await order({ '杯.png': '杯', '壶.png': '茶壶' });
  await use(() => page.changeStep('white_bg', { productType: '' }));
  await use(() => page.changeStep('sku_images', { enabled: true }));
  await use(() => page.addReferences([photo('style.png')]));
  await order({ '碗.png': '碗' });
  await restart(api);
  const names = () => page.form.products.map(({ name }) => name);
  await use(() => page.addProducts(['杯.png', '碗.png', '壶.png'].map(photo)));
  expect(names()).toEqual(['杯', '碗', '茶壶']);
  await choose('碗.png');
  await use(() => page.addReferences([photo('style.png')]));
  expect(page.next.note).toBe('本次只生成 4 个文件，其余 2 个不重复生成');
  await choose('杯.png', '壶.png');
  expect(page.form).toMatchObject({ white_bg: { productType: '陶瓷' }, sku_images: { enabled: false } });
  expect(names()).toEqual(['杯', '茶壶']);
  expect(page.next.note).toBe('本次只生成 4 个文件，其余 6 个不重复生成');
  await use(() =>
    page.edit((form) => ({ ...form, products: form.products.map((item) => ({ ...item, name: '新名' })) })),
  );
  await use(() => page.offer?.accept());
  expect([page.form.white_bg.productType, ...names()]).toEqual(['', '新名', '新名']);
});

test('earlier settings are offered while they save pictures of the products as they are named now', async () => {
  const api = await openPage(1);
  api.submitGenerationV2.mockRejectedValueOnce(new ApiRequestError(402, {}, '余额不足'));
  await use(page.start);
  await pass(5_000);
  await use(() => page.changeEngine('legacy'));
  expect(page.offer?.text).toBe('已用上次的设置生成 1 项');
  const products = page.form.products.map((item) => ({ ...item, name: '新名' }));
  await use(() => page.edit((form) => ({ ...form, products })));
  expect(page.offer).toBeUndefined();
});

test('after a restart, what is tried on one product does not hide the settings of all the others', async () => {
  const api = await openPage(3);
  await use(() => page.changeStep('white_bg', { productType: '陶瓷' }));
  await use(page.start);
  await pass(5_000);
  const photos = page.form.products.map(({ file }) => file);
  await use(() => page.edit((form) => ({ ...form, products: form.products.slice(0, 1) })));
  await use(() => page.changeStep('white_bg', { productType: '玻璃' }));
  await use(page.start);
  await pass(5_000);
  await restart(api);
  await use(() => page.addProducts(photos));
  expect(page.form.white_bg.productType).toBe('陶瓷');
});

test('after a new sign-in, the texts are there, without the other settings', async () => {
  const api = await openPage(1);
  await use(() =>
    page.enterTexts('main_images', { promptMode: 'separate', schemePrompts: ['窗边', '', '', ''] }),
  );
  await act(async () => root.unmount());
  beginAccountScope(session);
  root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Page api={api} />));
  expect(page.form).toEqual({
    ...emptyPackageForm,
    main_images: {
      ...emptyPackageForm.main_images,
      promptMode: 'separate',
      schemePrompts: ['窗边', '', '', ''],
    },
  });
});

test('after a refused quote and a cancelled step, the next press orders everything once', async () => {
  const api = await openPage(1);
  const isWhite = (body: unknown) => (body as { workspace: string }).workspace === 'white_bg';
  api.quoteGenerationV2.mockImplementation(async (body) => {
    if (isWhite(body)) throw new ApiRequestError(422, {}, '素材内容不支持');
    return { estimated_points: 1 } as never;
  });
  await use(page.start);
  await pass(3_000);
  expect(page.message.text).toBe('整包费用核算未全部通过，尚未提交生成');
  expect(page.rows).toMatchObject([
    { cells: { white_bg: { state: 'failed' }, main_images: { state: 'unsent' } } },
  ]);
  await use(() => page.cancelUnsent('main_images'));
  await pass(1_000);
  api.quoteGenerationV2.mockImplementation(async () => ({ estimated_points: 1 }) as never);
  await use(page.start);
  await pass(3_000);
  expect(api.submitGenerationV2.mock.calls.map(([body]) => isWhite(body)).sort()).toEqual([false, true]);
});

test('with an older model, status line and cell say what is happening just now', async () => {
  const api = await openPage(1);
  const submitWhiteBgGpt = async (_: object, beforeSend: () => void) => {
    beforeSend();
    await wait(5_000);
    return { task_id: 'white' };
  };
  const queryTask = async () => {
    await wait(5_000);
    return { task_id: 'white', status: 'completed', result_urls: ['https://r.test/1'] };
  };
  Object.assign(api, { submitWhiteBgGpt, queryTask });
  await use(() => page.changeStep('main_images', { enabled: false }));
  await use(() => page.changeEngine('legacy'));
  await use(() => page.start());
  const said = () => [page.status.text, page.rows[0]?.cells.white_bg?.state];
  await pass(1_000);
  expect(said()).toEqual(['1 个任务提交中', 'submitting']);
  await pass(5_000);
  expect(said()).toEqual(['商品 1：正在执行白底图', 'generating']);
  await pass(30_000);
  expect(said()).toEqual(['一键商品素材包已完成', 'done']);

  // A run with Vessa 3.5 writes no log of its own.
  api.submitGenerationV2.mockRejectedValue(new ApiRequestError(402, {}));
  await use(() => page.changeEngine('image_gpt_2_5'));
  await use(() => page.start());
  await pass(5_000);
  expect(api.submitGenerationV2).toHaveBeenCalledOnce();
  expect(page.status.text).toBe('');
});

test('the page no longer asks to wait for a lost reply once the picture is there', async () => {
  const api = await openPage(1);
  const submitWhiteBgGpt = async (_: object, beforeSend: () => void) => {
    beforeSend();
    throw transportError('network_error');
  };
  Object.assign(api, { submitWhiteBgGpt });
  await use(() => page.changeStep('main_images', { enabled: false }));
  await use(() => page.changeEngine('legacy'));
  await use(() => page.start());
  await pass(3_000);
  expect(page.status.text).toContain('请勿重复生成');

  const found = { taskId: 'image_1', generationSubmissionState: undefined, status: '已完成' } as const;
  await use(() => patchGenerationTask(loadGenerationTasks()[0]?.id ?? '', found));
  expect(page.status.text).toBe('');
});
