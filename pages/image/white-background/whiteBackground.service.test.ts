import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { practicePages } from '../../../tests/practicePages';
import { memoryStorage } from '../../api/testing/openTestPage';
import { rememberPress } from '../../forms/batch/lastPress';
import { type BatchForm, type BatchRoutes, PictureBatch } from '../../forms/batch/PictureBatch';
import { GenerationV2Workflow } from '../../tasks/generation-v2/GenerationV2Workflow';
import { pageTasks } from '../../tasks/records/generationTaskStore';
import { replayTask } from '../../tasks/replay/replayTask';
import { prepareWhitePhotos, sendWhitePhotos } from './sendWhitePhotos';
import { type WhiteForm, whiteKeys } from './whiteBackgroundOrder';

const practice = practicePages();
const photos = ['杯子.png', '台灯.png'].map(
  (name) => new File(['GIF89a', name], name, { type: 'image/png' }),
);
const UNDER_WAY = '这份白底图任务正在处理，结果会自动更新';
const noRoutes = { legacy: async () => [], v2: async () => [] };
const cards = () => pageTasks('white', 'domestic');

function openPage(
  model: WhiteForm['model'],
  resolution = '1K',
  storage = memoryStorage(),
  sources: readonly File[] = photos,
) {
  const { api, account, host } = practice.openPage(storage);
  const form: WhiteForm = { businessMode: 'domestic', model, resolution, wish: '' };
  const filled: BatchForm<File> = {
    sources,
    keys: whiteKeys(form, sources),
    remember: () => rememberPress(['white', 'domestic'], form, (settings) => whiteKeys(settings, sources)),
    isV2: model === 'image_gpt_2_5',
    outputDir: '/out',
  };
  const workflow = new GenerationV2Workflow({
    apiClient: api,
    businessMode: 'domestic',
    pendingWorkflow: { page: 'white', workspace: 'white_bg' },
    page: () => ({ draftRevisionRef: { current: 0 } }),
  });
  const batch = new PictureBatch<File>(api, 'white', 'domestic', UNDER_WAY);
  const leave = batch.start();
  workflow.start();
  const order = (chosen: File[]) => ({
    ...form,
    photos: chosen,
    outputDir: '/out',
    operator: '',
    orderedAt: '',
  });
  const runner = () => ({ ...workflow, ...workflow.getState() });
  const emptyForm = () => batch.read({ ...filled, sources: [], keys: [] }, runner().pending).next;
  return {
    host,
    message: () => batch.getState().message.text,
    isBusy: () => batch.getState().pressed !== null,
    next: () => batch.read(filled, workflow.getState().pending).next,
    press: (
      shown: ReturnType<typeof batch.read>['next'],
      routes: BatchRoutes<File> = {
        legacy: (chosen) => sendWhitePhotos(api, order(chosen)),
        v2: (chosen) => prepareWhitePhotos(api, order(chosen), () => {}),
      },
    ) => batch.press(filled, shown, routes, runner()),
    left: () => emptyForm().left.length,
    continueEmptyForm: () =>
      batch.press({ ...filled, sources: [], keys: [] }, emptyForm(), noRoutes, runner()),
    regenerate: (task: Parameters<typeof replayTask>[0]) => replayTask(task, api, account),
    close() {
      workflow.stop();
      leave();
    },
  };
}

test.each([
  ['image_nanoBanana2', 'card'],
  ['image_nanoBanana2', 'form'],
  ['image_gpt_2_5', 'card'],
  ['image_gpt_2_5', 'form'],
] as const)('%s: 重新生成 and 开始生成 in the same instant, the %s first, pay once', async (model, first) => {
  await practice.order('taskFailed');
  const page = openPage(model);
  page.press(page.next());
  await expect.poll(() => cards().filter(({ status }) => status === '生成失败')).toHaveLength(1);
  await expect.poll(() => page.host.files).toHaveLength(1);
  await expect.poll(page.isBusy).toBe(false);
  const failed = cards().find(({ status }) => status === '生成失败');
  if (!failed) throw new Error('no photo has failed');

  // Both buttons act on what was rendered before the first click.
  const shown = page.next();
  expect(shown.asked).toHaveLength(1);
  const regenerate = () => page.regenerate(failed).catch(() => {});
  if (first === 'card') void regenerate();
  page.press(shown);
  if (first === 'form') void regenerate();
  await expect.poll(() => page.host.files).toHaveLength(2);
  await wait(100);
  expect(await practice.submissions()).toMatchObject({ requests: 3 });
  page.close();
});

test('Vessa 3.0 has one size: another resolution is no other order, also after a restart', async () => {
  await practice.order('taskFailed');
  const storage = memoryStorage();
  const first = openPage('image_gpt', '1K', storage);
  first.press(first.next());
  await expect.poll(() => first.host.files).toHaveLength(1);
  await expect.poll(first.isBusy).toBe(false);
  await expect.poll(() => cards().filter(({ status }) => status === '生成失败')).toHaveLength(1);
  first.close();

  const page = openPage('image_gpt', '2K', storage);
  expect(page.next()).toMatchObject({ note: '本次只生成 1 张，其余 1 张不重复生成' });
  page.press(page.next());
  await expect.poll(() => page.host.files).toHaveLength(1);
  expect(await practice.submissions()).toMatchObject({ requests: 3 });
  page.close();
});

test('after a restart, the empty form continues the requests whose price had changed', async () => {
  await practice.order('priceChanged', undefined, { times: 2 });
  const storage = memoryStorage();
  const first = openPage('image_gpt_2_5', '1K', storage);
  first.press(first.next());
  await expect.poll(() => cards().map(({ status }) => status)).toEqual(['报价变化', '报价变化']);
  await expect.poll(first.isBusy).toBe(false);
  first.close();

  const page = openPage('image_gpt_2_5', '1K', storage);
  expect(page.left()).toBe(2);
  void page.continueEmptyForm();
  await expect.poll(() => page.host.files).toHaveLength(2);
  expect(await practice.submissions()).toMatchObject({ requests: 2 });
  await expect.poll(page.left).toBe(0);
  page.close();
});

test.each(['image_gpt_2_5', 'image_nanoBanana2'] as const)(
  'a photo that is ordered anew with %s, once that is stored, is no longer left unsent',
  async (model) => {
    await practice.order('priceChanged', undefined, { times: 2 });
    const storage = memoryStorage();
    const first = openPage('image_gpt_2_5', '4K', storage);
    await first.press(first.next());
    first.close();

    const page = openPage(model, '1K', storage, photos.slice(1));
    await page.press(page.next(), noRoutes);
    expect(page.left()).toBe(2);
    await page.press(page.next());
    expect(page.left()).toBe(1);
    void page.continueEmptyForm();
    await expect.poll(() => page.host.files).toHaveLength(2);
    // The two that were refused at their price, and the new one.
    expect(await practice.submissions()).toMatchObject({ requests: 3 });
    page.close();
  },
);

test('a refused press says so until it would be taken', async () => {
  const page = openPage('image_nanoBanana2');
  const shown = page.next();
  await page.press(shown);
  await page.press(shown);
  expect(page.message()).toBe(UNDER_WAY);
  await expect.poll(() => page.host.files).toHaveLength(2);
  await expect.poll(page.message).toBe('');
  expect(await practice.submissions()).toMatchObject({ requests: 2 });
  page.close();
});
