// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { wait } from '../../base/wait';
import { PRESSES_KEY } from '../../forms/batch/lastPress';
import { loadGenerationTasks } from '../../tasks/records/generationTaskStore';
import { aTask } from '../../tasks/testing/aTask';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { aReceipt, aResult, imageCalls } from '../../tasks/testing/imageCalls';
import { type BuyerShowBatch, folderOf, useBuyerShowBatch } from './useBuyerShowBatch';

const uploadFiles = vi.hoisted(() => vi.fn());
vi.mock('../../api/uploads/uploads', () => ({ uploadFiles }));

const session = { access_token: 't', actor_user_id: 1 };
let api: ReturnType<typeof imageCalls>;
let page: BuyerShowBatch;
let root: Root;
function Page() {
  page = useBuyerShowBatch({ businessMode: 'domestic', apiClient: api as never, session });
  return null;
}

const pass = (milliseconds: number) =>
  act(async () => void (await vi.advanceTimersByTimeAsync(milliseconds)));
const use = (step: () => unknown) => act(async () => void (await step()));
const photos = (...names: string[]) =>
  names.map((name) => new File([name], `${name}.png`, { type: 'image/png', lastModified: 1 }));
const rows = () => page.states.map(({ row, step }) => `${row.productName}: ${step}`);
const order = async (press: 'start' | 'retry' = 'start') => {
  await use(() => void page[press]());
  await pass(10_000);
};

async function openPage() {
  root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Page />));
  await pass(100);
  await use(() => page.changeOptions({ outputDir: '/out' }));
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
  uploadFiles
    .mockReset()
    .mockImplementation(async (_: unknown, files: File[]) =>
      files.map(({ name }) => `https://files.example/${name}`),
    );
  openTestPage();
  beginAccountScope(session);
  fakeSaving({
    sliceGeneratedImage: async () => ({
      ok: true,
      previewUrls: [...'1234'].map((tile) => `https://r.test/${tile}.jpg`),
    }),
  });
  api = imageCalls(capabilities);
  await openPage();
});
afterEach(async () => {
  await act(async () => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** The service finishes these sets, or fails to make them. */
function finish(titles: string[], end: (id: string) => object = aResult): Promise<void> {
  const ids = loadGenerationTasks().flatMap(({ id, title = '' }) => (titles.includes(title) ? id : []));
  const query = api.queryTask.getMockImplementation();
  api.queryTask.mockImplementation(async (taskId) => {
    const id = taskId.slice('v2_'.length);
    return ids.includes(id) ? end(id) : query?.(taskId);
  });
  return pass(60_000);
}
const asFailed = (id: string) =>
  aReceipt(id, { status: 'failed', terminal: true, charged_points: 0, data: { status: 3 } });

test('finished rows stay finished when options change, and a failed one is retried with the new ones', async () => {
  await use(() => page.changeOptions({ category: '杯子' }));
  await use(() => page.importPhotos(photos('杯', '壶')));
  await order();
  await finish(['杯']);
  await finish(['壶'], asFailed);
  expect(rows()).toEqual(['杯: done', '壶: failed']);
  expect(page.message.text).toBe('本批已处理完成；失败行可单独重试');

  await use(() => page.changeOptions({ resolution: '1K' }));
  expect(rows()).toEqual(['杯: done', '壶: failed']);
  expect(page).toMatchObject({ startCount: 0, obstacle: expect.stringContaining('没有待生成的商品') });
  await order('retry');
  expect(rows()).toEqual(['杯: done', '壶: generating']);
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(3);
  expect(api.submitGenerationV2.mock.lastCall?.[0]).toMatchObject({ resolution: '1K' });
});

test('a failed row can also be retried as a set that exists, and the form says so', async () => {
  await use(() => page.changeOptions({ category: '杯子' }));
  await use(() => page.importPhotos(photos('杯')));
  await order();
  await finish(['杯']);
  await use(() => page.clear());
  await use(() => page.changeOptions({ resolution: '1K' }));
  await use(() => page.importPhotos(photos('杯')));
  api.quoteGenerationV2.mockRejectedValueOnce(new ApiRequestError(422, { detail: '图片无法读取' }));
  await order();
  await use(() => page.changeOptions({ resolution: '4K' }));
  expect(page).toMatchObject({
    states: [{ step: 'failed' }],
    retryObstacle: '',
    // The start may order others.
    message: { text: '重试：商品已生成过，再次生成会重新扣点' },
  });
  await order('retry');
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(2);
});

test('one more photo is ordered while the others are being made', async () => {
  await use(() => page.changeOptions({ category: '杯子' }));
  await use(() => page.importPhotos(photos('杯', '壶')));
  await order();
  expect(page).toMatchObject({ startCount: 0, obstacle: expect.stringContaining('不重复提交') });
  await use(() => page.importPhotos(photos('盘')));
  expect(page.message.text).toBe('本次只生成 1 个商品，其余 2 个不重复生成');
  await use(() => page.changeOptions({ category: '' }));
  await use(() => page.changeRow(page.form.rows[2]?.id ?? '', { category: '盘子' }));
  await order();
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(3);
});

test('after a restart, the photos of an unfinished order bring its options and rows back', async () => {
  api.quoteGenerationV2.mockImplementationOnce(async () => {
    throw new ApiRequestError(422, { detail: '图片无法读取' });
  });
  await use(() => page.changeOptions({ style: 'outfit', category: '杯子' }));
  await use(() => page.importPhotos(photos('杯', '壶', '盘')));
  for (const { row } of page.states)
    await use(() => page.changeRow(row.id, { productName: `好${row.productName}` }));
  await order();
  await finish(['好壶']);
  // Made before the options changed, so that today's would name another set.
  await use(() => page.changeOptions({ style: 'handheld' }));
  await restart();

  await use(() => page.importPhotos(photos('盘')));
  expect(page.offer?.text).toBe('已恢复上次的设置');
  // It changes no set that exists, also where the photo is chosen later.
  await use(() => page.changeOptions({ ratio: '1:1' }));
  await use(() => page.importPhotos(photos('碗', '壶', '杯')));
  expect(rows()).toEqual(['好盘: generating', '碗: waiting', '好壶: done', '好杯: failed']);
  expect(page.form.options).toMatchObject({ style: 'outfit', ratio: '1:1' });
  await order();
  await order('retry');
  expect(rows()).toEqual(['好盘: generating', '碗: generating', '好壶: done', '好杯: generating']);
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(4);
});

test('after a restart, the photos of a second order join those of the first, and none is paid for again', async () => {
  for (const [name, style] of [
    ['杯', 'outfit'],
    ['灯', 'handheld'],
  ] as const) {
    await use(() => page.clear());
    await use(() => page.changeOptions({ style, category: name }));
    await use(() => page.importPhotos(photos(name)));
    await order();
  }
  await restart();
  await use(() => page.importPhotos(photos('杯')));
  await use(() => page.changeOptions({ resolution: '1K' }));
  await use(() => page.importPhotos(photos('灯')));
  expect(rows()).toEqual(['杯: generating', '灯: generating']);
  // A failed set of the first would be made in the style of the second.
  expect(page.form.options).toMatchObject({ style: 'outfit', category: '杯', resolution: '1K' });
  await use(() => page.clear());
  await use(() => page.importPhotos(photos('杯', '灯')));
  expect(rows()).toEqual(['杯: generating', '灯: generating']);
  expect(page.form.options).toMatchObject({ style: 'outfit', category: '杯', resolution: '1K' });
});

test('after a restart, one photo gets back each of its rows, and buyers’ photos are asked for until they are there', async () => {
  api.quoteGenerationV2.mockImplementationOnce(async () => {
    throw new ApiRequestError(422, { detail: '图片无法读取' });
  });
  await use(() => page.changeOptions({ style: 'outfit', category: '杯子' }));
  for (const name of ['白杯', '蓝杯']) {
    await use(() => page.importPhotos(photos('杯')));
    const [referenceFile] = photos('买家');
    await use(() => page.changeRow(page.form.rows.at(-1)?.id ?? '', { productName: name, referenceFile }));
  }
  await order();
  await finish(['蓝杯']);
  await restart();
  await use(() => page.importPhotos(photos('杯')));
  await use(() => page.importPhotos(photos('杯')));
  expect(rows()).toEqual(['白杯: failed', '蓝杯: done']);
  expect(page).toMatchObject({ message: { text: '白杯：买家参考图需要重新选择' }, offer: { label: '改回' } });
  await use(() => page.changeRow(page.form.rows[0]?.id ?? '', { referenceFile: photos('买家')[0] }));
  expect(page.message.text).toBe('');
});

test('options are offered only where they save sets, and leave the rows of other photos alone', async () => {
  await use(() => page.changeOptions({ style: 'outfit', category: '杯子' }));
  await use(() => page.importPhotos(photos('杯', '壶')));
  await use(() => page.changeRow(page.form.rows[0]?.id ?? '', { productName: '好杯' }));
  await order();
  await finish(['好杯']);
  await restart();
  const reopen = async () => {
    await use(() => page.changeOptions({ style: 'handheld', category: '台灯' }));
    await use(() => page.importPhotos(photos('灯', '壶', '杯')));
  };
  await reopen();
  // The start orders only the lamp, whatever the options are.
  expect([page.startCount, page.offer]).toEqual([1, undefined]);
  // Nor is another set of a photo one that exists.
  await use(() => page.importPhotos(photos('壶')));
  expect([page.startCount, page.offer]).toEqual([2, undefined]);

  await finish(['壶']);
  await restart();
  await pass(60_000);
  await restart();
  await reopen();
  expect(rows()).toEqual(['灯: waiting', '壶: waiting', '好杯: waiting']);
  expect(page).toMatchObject({
    startCount: 3,
    offer: { text: '已用上次的设置生成 2 个商品', label: '恢复设置' },
  });
  await use(() => page.offer?.accept());
  const categories = () => page.states.map(({ category }) => category);
  expect([page.startCount, page.form.options.style, ...categories()]).toEqual([
    1,
    'outfit',
    '台灯',
    '杯子',
    '杯子',
  ]);
  await use(() => page.importPhotos(photos('碗')));
  expect(categories().at(-1)).toBe('杯子');
  await use(() => page.offer?.accept());
  expect([page.form.options.style, ...categories()]).toEqual(['handheld', '台灯', '台灯', '台灯', '台灯']);

  // With another name, it is a new set in any style.
  const edit = (place: number, changes: object) =>
    use(() => page.changeRow(page.form.rows[place]?.id ?? '', changes));
  await edit(1, { productName: '新壶' });
  expect(page.offer?.text).toBe('已用上次的设置生成 1 个商品');
  await edit(2, { productName: '新杯' });
  expect(page.offer).toBe(undefined);
  // What is still to be filled in may become the same.
  await edit(2, { productName: '好杯', category: '' });
  expect(page.offer?.text).toBe('已用上次的设置生成 1 个商品');
});

test('each row is ordered with the texts that the form shows then, but for those of its own', async () => {
  const prompts = () =>
    api.submitGenerationV2.mock.calls.map(([body]) => (body as { prompt: string }).prompt);
  const texts = () => page.states.map(({ category, scene }) => `${category} ${scene}`);
  await use(() => page.changeOptions({ category: '手镯', scene: '咖啡馆' }));
  await use(() => page.importPhotos(photos('镯')));
  await order();
  await use(() => page.importPhotos(photos('巾', '垫')));
  await use(() => page.changeRow(page.form.rows[2]?.id ?? '', { category: '地垫' }));
  await use(() => page.changeOptions({ category: '毛巾', scene: '浴室' }));
  expect(texts()).toEqual(['手镯 咖啡馆', '毛巾 浴室', '地垫 浴室']);
  await order();
  expect(prompts()).toEqual([
    expect.stringMatching(/镯 \/ 手镯[\s\S]*咖啡馆/),
    expect.stringMatching(/巾 \/ 毛巾[\s\S]*浴室/),
    expect.stringMatching(/垫 \/ 地垫[\s\S]*浴室/),
  ]);
  await finish(['镯', '巾', '垫']);
  await restart();
  await use(() => page.changeOptions({ category: '台灯' }));
  await use(() => page.importPhotos(photos('巾')));
  expect(texts()).toEqual(['台灯 ']);
  // What was ordered in another batch of the list keeps its texts, too.
  await pass(60_000);
  await restart();
  await use(() => page.importPhotos(photos('镯', '巾', '垫', '灯')));
  await use(() => page.changeRow(page.form.rows[3]?.id ?? '', { category: '台灯' }));
  expect(page.offer?.text).toBe('已用上次的设置生成 3 个商品');
  await use(() => page.offer?.accept());
  expect(texts()).toEqual(['手镯 咖啡馆', '毛巾 浴室', '地垫 浴室', '台灯 浴室']);
  expect(page.startCount).toBe(1);
  await order();
  await finish(['灯']);
  await use(() => page.clear());
  await use(() => page.changeOptions({ category: '首饰', scene: '圣诞' }));
  await use(() => page.importPhotos(photos('镯')));
  expect(texts()).toEqual(['首饰 圣诞']);
});

test('once new photos are in the list, what was ordered before keeps its texts, also after a restart', async () => {
  const texts = () => page.states.map(({ category, scene }) => `${category} ${scene}`);
  await use(() => page.changeOptions({ category: '手镯' }));
  await use(() => page.importPhotos(photos('镯', '环')));
  await order();
  await finish(['镯'], asFailed);
  // Until then, a correction counts.
  await use(() => page.changeOptions({ category: '戒指' }));
  await order('retry');
  await use(() => page.importPhotos(photos('巾')));
  await use(() => page.changeOptions({ category: '毛巾', scene: '浴室' }));
  await finish(['镯', '环'], asFailed);
  await use(() => page.fillBlankCategories());
  expect(texts()).toEqual(['戒指 ', '手镯 ', '毛巾 浴室']);
  await order('retry');
  await order();
  const prompts = api.submitGenerationV2.mock.calls.map(([body]) => (body as { prompt: string }).prompt);
  expect(prompts.map((prompt) => [/类型：(.*)。/.exec(prompt)?.[1], prompt.includes('浴室')])).toEqual([
    ['镯 / 手镯', false],
    ['环 / 手镯', false],
    ['镯 / 戒指', false],
    ['镯 / 戒指', false],
    ['环 / 手镯', false],
    ['巾 / 毛巾', true],
  ]);

  await finish(['镯', '环', '巾'], asFailed);
  await restart();
  await use(() => page.importPhotos(photos('镯', '环', '巾')));
  expect(page).toMatchObject({ form: { options: { scene: '浴室' } }, offer: { label: '改回' } });
  await use(() => page.offer?.accept());
  await use(() => page.changeOptions({ category: '台灯', scene: '书房' }));
  expect(texts()).toEqual(['戒指 ', '手镯 ', '毛巾 书房']);
  await use(() => page.clear());
  await use(() => page.importPhotos(photos('镯', '环', '巾')));
  expect(texts()).toEqual(['戒指 ', '手镯 ', '毛巾 浴室']);

  // Finished photos bring them back only with 恢复设置.
  await order('retry');
  await finish(['镯', '环', '巾']);
  await restart();
  await pass(60_000);
  await restart();
  await use(() => page.changeOptions({ category: '花瓶', scene: '书房' }));
  await use(() => page.importPhotos(photos('镯', '环', '巾')));
  expect(texts()).toEqual(['花瓶 书房', '花瓶 书房', '毛巾 书房']);
  await use(() => page.offer?.accept());
  expect(texts()).toEqual(['戒指 ', '手镯 ', '毛巾 浴室']);
});

test.each([
  ['before', '浴室'],
  ['after', '卧室'],
])(
  'what has failed keeps its texts if the next product is filled in %s its photos are chosen again',
  async (when, scene) => {
    for (const [name, texts] of [
      ['巾', { category: '毛巾', scene: '卧室' }],
      ['镯', { category: '手镯', scene: '咖啡馆' }],
    ] as const) {
      await use(() => page.clear());
      await use(() => page.changeOptions(texts));
      await use(() => page.importPhotos(photos(name)));
      await order();
      await finish([name], asFailed);
    }
    const fillIn = () => use(() => page.changeOptions({ category: '毛巾', scene: '浴室' }));
    if (when === 'before') await fillIn();
    await use(() => page.importPhotos(photos('巾')));
    if (when === 'after') await fillIn();
    expect(page.states).toMatchObject([
      { step: 'failed', category: '手镯', scene: '咖啡馆' },
      { step: 'failed', category: '毛巾', scene },
    ]);
  },
);

const typeCategory = (text: string) => use(() => page.field('category').onChange(text));

/** These photos are ordered as this type, the last one as its `own`. Nothing is made of them, and the list is cleared. */
async function leave(end: 'stopped' | 'failed', category: string, names: string[], own = ''): Promise<void> {
  await typeCategory(category);
  await use(() => page.importPhotos(photos(...names)));
  await use(() => page.changeRow(page.form.rows.at(-1)?.id ?? '', { category: own }));
  if (end === 'failed') {
    await order();
    await finish(names, asFailed);
  } else {
    uploadFiles.mockImplementationOnce(() => wait(1_000));
    await use(() => void page.start());
    await use(() => page.stop());
    await pass(10_000);
  }
  await use(() => page.clear());
}

test.each(['stopped', 'failed'] as const)(
  'photos of a %s order follow a type that corrects theirs',
  async (end) => {
    await leave(end, '项链', ['镯']);
    await leave(end, '项链', ['镯', '环', '坠'], '耳环');
    await typeCategory('手镯');
    await use(() => page.importPhotos(photos('镯', '环', '坠')));
    expect(page.states).toMatchObject([{ category: '手镯' }, { category: '手镯' }, { category: '耳环' }]);
    await use(() => page.clear());
    for (const name of ['镯', '环']) await use(() => page.importPhotos(photos(name)));
    expect(page.states).toMatchObject([{ category: '手镯' }, { category: '手镯' }]);
  },
);

test.each([
  { typed: '毛巾', chosen: ['戒'] },
  // One type can't correct two products.
  { typed: '戒指', chosen: ['戒巾'] },
  { typed: '戒指', chosen: ['戒', '巾'] },
  { typed: '戒指', chosen: ['巾', '戒'], own: '戒指' },
])('photos of two orders keep their types: %j', async ({ typed, chosen, own = '' }) => {
  await leave('stopped', '戒指', ['戒'], own);
  await leave('failed', '毛巾', ['巾']);
  await typeCategory(typed);
  for (const names of chosen) await use(() => page.importPhotos(photos(...names)));
  const types: Record<string, string> = { 戒: own || '戒指', 巾: '毛巾' };
  expect(page.states).toMatchObject([...chosen.join('')].map((name) => ({ category: types[name] })));
});

test('photos in the list keep their type beside those whose row has its own, whatever is typed next', async () => {
  await leave('failed', '戒指', ['戒']);
  await leave('failed', '毛巾', ['巾'], '毛巾');
  await typeCategory('戒指');
  for (const name of ['戒', '巾']) await use(() => page.importPhotos(photos(name)));
  await typeCategory('毛巾');
  expect(page.states).toMatchObject([{ category: '戒指' }, { category: '毛巾' }]);
});

test('a type that an earlier order has brought into the form corrects nothing', async () => {
  await typeCategory('饰品');
  await use(() => page.importPhotos(photos('戒', '环')));
  for (const { id } of page.form.rows) await use(() => page.changeRow(id, { category: '戒指' }));
  await order();
  await finish(['戒']);
  await finish(['环'], asFailed);
  await use(() => page.clear());
  await leave('failed', '毛巾', ['巾']);
  await restart();
  await use(() => page.importPhotos(photos('戒', '环')));
  await use(() => page.importPhotos(photos('巾')));
  expect(page.form.options.category).toBe('饰品');
  expect(page.states).toMatchObject([{ category: '戒指' }, { category: '戒指' }, { category: '毛巾' }]);
});

test.each([
  ['stopped', '戒指'],
  ['failed', ''],
] as const)('a %s photo keeps its type beside a new one, if the form says “%s”', async (end, category) => {
  await leave(end, '戒指', ['戒']);
  await typeCategory(category);
  await use(() => page.importPhotos(photos('戒', '巾')));
  await typeCategory('毛巾');
  expect(page.states).toMatchObject([{ category: '戒指' }, { category: '毛巾' }]);
});

test('the settings of a second order take the place of restored ones, and 改回 takes back what both have written', async () => {
  const categories = () => page.states.map(({ category }) => category);
  for (const [category, ...names] of [
    ['手镯', '镯'],
    ['毛巾', '巾'],
    ['饭碗', '碗', '盘', '锅'],
  ] as const) {
    if (category === '饭碗') await use(() => page.clear());
    await use(() => page.changeOptions({ category }));
    await use(() => page.importPhotos(photos(...names)));
    await order();
    await finish([...names]);
  }
  await restart();
  await pass(60_000);
  await restart();
  await use(() => page.changeOptions({ category: '台灯' }));
  await use(() => page.importPhotos(photos('镯', '巾', '碗')));
  await use(() => page.offer?.accept());
  expect(categories()).toEqual(['手镯', '毛巾', '台灯']);
  await use(() => page.importPhotos(photos('盘', '锅')));
  expect(page.offer?.text).toBe('已用上次的设置生成 5 个商品');
  await use(() => page.offer?.accept());
  expect(categories()).toEqual(['手镯', '毛巾', '饭碗', '饭碗', '饭碗']);
  await use(() => page.offer?.accept());
  expect(categories()).toEqual(Array(5).fill('台灯'));
});

test('settings that would make other sets of the photos are not offered', async () => {
  await use(() => page.changeOptions({ category: '杯子' }));
  for (const [resolution, name] of [
    ['2K', '杯'],
    ['1K', '壶'],
  ] as const) {
    await use(() => page.changeOptions({ resolution }));
    await use(() => page.importPhotos(photos(name)));
    await order();
    await finish([name]);
  }
  await restart();
  await pass(60_000);
  await restart();
  await use(() => page.importPhotos(photos('杯')));
  expect(page.offer).toBe(undefined);
  await use(() => page.importPhotos(photos('壶')));
  expect(page.offer?.text).toBe('已用上次的设置生成 1 个商品');
});

test('new rows follow the form after an order of other photos was restored, and 改回 takes back no text of their own', async () => {
  await use(() => page.changeOptions({ style: 'outfit', category: '手镯' }));
  await use(() => page.importPhotos(photos('镯', '环')));
  await order();
  await finish(['镯', '环']);
  const categories = () => page.states.map(({ category }) => category);
  for (const category of ['手镯', '毛巾']) {
    await restart();
    await pass(60_000);
    await restart();
    await use(() => page.changeOptions({ category }));
    await use(() => page.importPhotos(photos('镯', '巾', '垫')));
    await use(() => page.changeRow(page.form.rows[2]?.id ?? '', { category: '毛巾' }));
    await use(() => page.offer?.accept());
    expect(categories()).toEqual(['手镯', category, '毛巾']);
    if (category === '毛巾') await use(() => page.offer?.accept());
    await use(() => page.changeOptions({ category: '台灯' }));
    expect(categories()).toEqual(['台灯', '台灯', '毛巾']);
  }
});

test('what the version before has copied into the rows of an order gives way to the form', async () => {
  for (const [name, category] of [
    ['镯', '手镯'],
    ['巾', '毛巾'],
  ] as const) {
    await use(() => page.clear());
    await use(() => page.changeOptions({ category }));
    await use(() => page.importPhotos(photos(name)));
    await use(() => page.changeRow(page.form.rows[0]?.id ?? '', { category: '手镯', scene: '桌上' }));
    await order();
  }
  await finish(['镯', '巾']);
  const { storage } = surroundings;
  const names = Array.from({ length: 99 }, (_, place) => storage.key(place) ?? '');
  const key = names.find((name) => name.includes(PRESSES_KEY)) ?? '';
  storage.setItem(key, (storage.getItem(key) ?? '').replaceAll(/,"orderedTexts":\{[^}]*\}/g, ''));
  await restart();
  await pass(60_000);
  await restart();
  await use(() => page.changeOptions({ category: '浴巾' }));
  await use(() => page.importPhotos(photos('巾')));
  expect(page.states).toMatchObject([{ step: 'waiting', category: '浴巾', scene: '桌上' }]);
});

test('after a refused price, the next press orders what the form shows then, into its folder', async () => {
  api.quoteGenerationV2.mockRejectedValueOnce(new ApiRequestError(503, {}));
  await use(() => page.changeOptions({ category: '杯子' }));
  await use(() => page.importPhotos(photos('杯')));
  await order();
  expect(page).toMatchObject({ states: [{ step: 'blocked' }], isContinued: true });
  api.quoteGenerationV2.mockRejectedValueOnce(new ApiRequestError(503, {}));
  await use(() => page.changeOptions({ resolution: '1K' }));
  expect(page.isContinued).toBe(false);
  await order();
  expect(page).toMatchObject({ isContinued: true, runner: { pending: [{}] } });
  await use(() => page.changeOptions({ outputDir: '/other' }));
  await order();
  expect(api.submitGenerationV2.mock.calls.map(([body]) => body)).toMatchObject([{ resolution: '1K' }]);
  expect(page.runner.pending).toMatchObject([{ outputDir: expect.stringMatching(/^\/other\/buyer_show/) }]);
});

/** A restart forgets the buyer's photo. */
async function leaveUnsentWithBuyersPhoto(): Promise<void> {
  api.quoteGenerationV2.mockRejectedValue(new ApiRequestError(503, {}));
  await use(() => page.changeOptions({ category: '杯子' }));
  await use(() => page.importPhotos(photos('杯')));
  await use(() => page.changeRow(page.form.rows[0]?.id ?? '', { referenceFile: photos('买家')[0] }));
  await order();
  await restart();
}

test('after a restart, a set that was prepared with a buyer’s photo is sent as it is', async () => {
  await leaveUnsentWithBuyersPhoto();
  api.quoteGenerationV2.mockImplementation(
    async (body) =>
      ({ estimated_points: (body as { resolution: string }).resolution === '4K' ? 2 : 1 }) as never,
  );
  await use(() => page.importPhotos(photos('杯')));
  await use(() => page.changeOptions({ resolution: '1K' }));
  await pass(60_000);
  expect(page).toMatchObject({
    isContinued: true,
    price: { points: '2' },
    states: [{ message: '将按原设置和买家参考图生成' }],
  });
  await order();
  expect(api.submitGenerationV2.mock.calls.map(([body]) => body)).toMatchObject([
    { resolution: '4K', reference_roles: { buyer_reference: [{}] } },
  ]);
});

test('a set that is ordered without the buyer’s photo of an earlier order follows the form', async () => {
  await leaveUnsentWithBuyersPhoto();
  await use(() => page.importPhotos(photos('杯')));
  await use(() => page.cancelUnsent());
  expect(page.message.text).toContain('买家参考图需要重新选择');
  await order();
  api.quoteGenerationV2.mockResolvedValue({ estimated_points: 1 } as never);
  await use(() => page.changeOptions({ resolution: '1K' }));
  await order();
  expect(api.submitGenerationV2.mock.calls.map(([body]) => body)).toMatchObject([{ resolution: '1K' }]);
});

test('a stop during the uploads sends nothing, and is no failure', async () => {
  uploadFiles.mockImplementation(async (_: unknown, [file]: File[]) => {
    await wait(1_000);
    return [`https://files.example/${file?.name}`];
  });
  await use(() => page.changeOptions({ category: '杯子' }));
  await use(() => page.importPhotos(photos(...'123456')));
  await use(() => void page.start());
  expect(rows()).toEqual([...'123456'].map((name) => `${name}: uploading`));
  await use(() => page.stop());
  await pass(10_000);
  expect(rows()).toEqual([...'123456'].map((name) => `${name}: waiting`));
  expect(page.message.text).toBe('已停止后续任务，未提交的行可继续生成');
  expect(uploadFiles).toHaveBeenCalledTimes(4);
  expect(loadGenerationTasks()).toEqual([]);
  expect(api.submitGenerationV2).not.toHaveBeenCalled();
});

test('a photo that cannot be uploaded fails alone, and is retried alone', async () => {
  uploadFiles.mockImplementationOnce(async () => []);
  await use(() => page.changeOptions({ category: '杯子' }));
  await use(() => page.importPhotos(photos('杯', '壶')));
  await order();
  expect(page.states).toMatchObject([
    { step: 'failed', message: expect.stringContaining('素材上传未完成，此行尚未提交') },
    { step: 'generating' },
  ]);
  await order('retry');
  expect(rows()).toEqual(['杯: generating', '壶: generating']);
  expect(api.submitGenerationV2).toHaveBeenCalledTimes(2);
});

test("pictures that their folder did not take are saved into their batch's folder in the one that the form shows", () => {
  const task = aTask({ outputDir: '/media/stick/buyer_show_batch_1' });
  expect(folderOf('/home/out ', task)).toBe('/home/out/buyer_show_batch_1');
});
