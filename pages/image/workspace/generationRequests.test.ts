import { beforeEach, expect, test, vi } from 'vitest';
import type { ApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { loadGenerationTasks, upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import { aTask } from '../../tasks/testing/aTask';
import { type GenerationOrder, noMaterials } from './GenerationOrder';
import { GenerationRuns } from './GenerationRuns';
import { legacyGenerationBody } from './legacyGenerationBody';
import { changeImageModel, firstModelChoice } from './modelChoice';
import { sendLegacyGeneration } from './sendLegacyGeneration';

vi.mock('../../api/uploads/uploads', () => ({
  uploadFiles: async (_: unknown, files: File[], kind: string) => {
    if (kind === 'scene') throw new Error('文件过大');
    return files.map(({ name }) => `https://files.test/${name}`);
  },
}));
vi.mock('../../tasks/saving/cutCollage', () => ({ cutCollage: async () => ['1', '2', '3'] }));

const session = { access_token: 'token', actor_user_id: 1 };
const photo = (name: string) => [new File([], name, { lastModified: 1 })];
const order = (changes: Partial<GenerationOrder>): GenerationOrder => ({
  page: 'product',
  businessMode: 'domestic',
  title: '四图生成',
  detailCount: 9,
  model: 'image_nanoBanana2',
  prompt: '',
  params: {},
  files: { ...noMaterials, product: photo('cup') },
  outputDir: '/out',
  session,
  ...changes,
});
const urls = { product: ['p'], model: ['m'], scene: ['s'], reference: [] };

beforeEach(() => {
  openTestPage();
  beginAccountScope(session);
});

test.each<[Partial<GenerationOrder>, object]>([
  [
    { params: { 输出比例: '3:4', 分辨率: '1K' } },
    { size: '3072x4096', urls: ['p', 'm', 's'], params: { tile_ratio: '3:4', slice_rows: 2 } },
  ],
  [{ model: 'image_vessa2_5' }, { size: '2K', params: { output_resolution: '2K' } }],
  [
    { page: 'detail', params: { 输出比例: '9:16' } },
    { size: '2160x3840', params: { display_output_count: 9 } },
  ],
  [
    { page: 'detail', model: 'image_gpt' },
    { size: '768x1024', quality: 'high' },
  ],
  [
    { page: 'poster', prompt: '海报', params: { 分辨率: '2K' } },
    { size: '2048x2048', prompt: '海报', params: { single_output: true } },
  ],
  [
    { page: 'buyer_show', model: 'image_gpt' },
    { size: '1024x1024', product_urls: ['p'], params: { slice_rows: '2' } },
  ],
  [
    { page: 'video', model: 'video_google_omni', params: { 画面比例: '16:9' } },
    { size: '4096x2304', duration: '10', aspect_ratio: '16:9' },
  ],
])('the request for %j', (changes, expected) => {
  expect(legacyGenerationBody(order(changes), 'id', urls)).toMatchObject(expected);
});

test('the output folder is in no request', () => {
  const params = { param_output_dir_输出目录: '/home/lin', prompt_主图方案1提示词: '石台' };
  const body = JSON.stringify(legacyGenerationBody(order({ params }), 'id', urls));
  expect([body.includes('/home/lin'), body.includes('石台')]).toEqual([false, true]);
});

test('a failed scene upload is skipped; a ratio that the model lacks sends nothing', async () => {
  const submitGeneration = vi.fn(async () => ({ message: loadGenerationTasks()[0]?.message }));
  const api = { submitGeneration } as unknown as ApiClient;
  await sendLegacyGeneration(
    api,
    order({ files: { ...noMaterials, product: photo('cup'), scene: photo('room') } }),
  ).ended;
  expect(submitGeneration.mock.calls).toMatchObject([[{ urls: ['https://files.test/cup'] }, {}, {}]]);
  expect(await submitGeneration.mock.results[0]?.value).toEqual({
    message: expect.stringMatching(/^已上传 1 个文件；场景图上传失败，已跳过：/),
  });

  const { ended } = sendLegacyGeneration(
    api,
    order({ model: 'image_vessa2_5', params: { 输出比例: '4:5' } }),
  );
  expect(await ended).toMatchObject({ step: 'failed', message: 'Vessa2.5不支持当前输出比例，请重新选择' });
  expect(submitGeneration).toHaveBeenCalledOnce();
});

test('a paid collage that yields too few tiles is unsaved, not failed', async () => {
  const reply = { task_id: 'image_1', status: 'completed', result_urls: ['https://files.test/collage.png'] };
  const api = { submitGeneration: async () => reply } as unknown as ApiClient;
  await sendLegacyGeneration(api, order({ page: 'buyer_show', model: 'image_gpt' })).ended;
  expect(loadGenerationTasks()).toMatchObject([
    { status: '保存失败', message: '服务端已完成，但本地暂未整理出 4 张图片' },
  ]);
});

test.each([
  ['without a request to look up is given up', {}, '恢复失败'],
  [
    'that may have been sent is left to the lookup',
    { generationSubmissionState: 'unknown' as const },
    '已提交',
  ],
])('on opening, a record %s', (_, fields, status) => {
  upsertGenerationTask(aTask({ page: 'product', status: '已提交', taskId: undefined, ...fields }));
  new GenerationRuns({} as ApiClient, 1, 'product', 'domestic').start();
  expect(loadGenerationTasks()).toMatchObject([{ status }]);
});

test.each([
  [['image_gpt_2_5'], '1K'],
  [['image_gpt_2_5', 'image_nanoBanana2'], '4K'],
  [['image_gpt_2_5', 'image_gpt'], '1K'],
  [['image_vessa2_5', 'image_nanoBanana2'], '2K'],
])('choosing %j leaves the resolution at %s', (models, resolution) => {
  expect(models.reduce(changeImageModel, firstModelChoice('poster'))).toMatchObject({ resolution });
});
