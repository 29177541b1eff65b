import { beforeEach, expect, test } from 'vitest';
import { rememberDefaultOutputRoot, rememberOutputDir } from '../../api/outputFolders';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, currentAccountScope } from '../../base/accountScope';
import { mergePendingImageRequests, readPendingImageRequests } from '../../tasks/generation-v2/imageJournal';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  loadGenerationTasks,
  storedTask,
  upsertGenerationTask,
} from '../../tasks/records/generationTaskStore';
import { acquireBatchPollTask } from '../../tasks/records/taskClaims';
import { aPendingRequest, POSTER } from '../../tasks/testing/aPendingRequest';
import { aTask } from '../../tasks/testing/aTask';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { aResult, imageCalls } from '../../tasks/testing/imageCalls';
import { advanceOpenTasks } from '../results/advanceOpenTasks';
import { historyRecordOutputDir } from './historyRecord';
import type { ResaveContext } from './ResaveContext';
import { resaveHistoryRecord } from './resaveHistoryRecord';
import { resaveLocalTask } from './resaveLocalTask';
import { resaveVideoEntry } from './resaveVideoEntry';

let host: ReturnType<typeof fakeSaving>;
beforeEach(() => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  host = fakeSaving({ platform: 'linux' });
  rememberDefaultOutputRoot('/pictures');
});

const RESULT = 'https://results.example/a.png';
const JOB = `pvideo_${'a'.repeat(32)}`;
const job = {
  job_id: JOB,
  sku_id: 'wan_3_0_prime_720p',
  status: 'succeeded',
  video_url: 'https://results.example/a.mp4',
};
const context: ResaveContext = {
  api: {
    ...imageCalls({}),
    queryTask: async (task_id: string) => ({ data: { task_id, status: 2, result_urls: [RESULT] } }),
    getTolmoVideoJob: async () => job,
  },
  session: { access_token: 'token', actor_user_id: 1 },
  businessMode: 'domestic',
  isCurrent: () => true,
  byUser: true,
};

test.each([
  ['/pictures/a/../b', '/pictures/b'],
  ['/chosen/sub', '/chosen/sub'],
  ['/pictures/../etc', '/pictures/domestic/white'],
  ['/pictures/.. /etc', '/pictures/domestic/white'],
  ['/pictures-other', '/pictures/domestic/white'],
  ['pictures/a', '/pictures/domestic/white'],
  ['-', '/pictures/domestic/white'],
])("the service's folder %s becomes %s", async (output_dir, folder) => {
  rememberOutputDir('poster', 'domestic', '/chosen');
  expect(await historyRecordOutputDir({ output_dir }, 'white', 'domestic')).toBe(folder);
});

test.each([{ workspace: 'image' }, { task_name: '主图，浅色背景' }, {}])(
  'the picture of %j is saved whole, each time the user asks',
  async (about) => {
    const record = { task_id: 'image_1', ...about };
    await resaveHistoryRecord(context, record);
    await resaveHistoryRecord(context, record);
    expect(host.requests.map(({ images }) => images)).toEqual([[RESULT], [RESULT]]);
  },
);

const v2 = {
  task_id: 'v2_a',
  query_path: '/client/generation-v2/tasks/v2_a',
  model_id: 'image_gpt_2_5',
  client_request_id: 'r',
};

test.each([
  [{ generationRoute: 'v2' }, '历史记录缺少原任务身份'],
  [{ id: 7 }, '这条历史记录没有可保存的结果'],
  [{ ...v2, business_mode: 'cross' }, '历史任务属于其他业务工作区'],
  [{ ...v2, client_request_id: 'r'.repeat(121) }, '专用历史记录缺少完整模型或原请求身份'],
  [{ ...v2, workspace: 'detail', source: 'external_agent' }, '这条母图历史缺少原网格请求'],
  [{ ...v2, client_request_id: 'own' }, '任务记录信息不一致'],
])('the record %j is refused', async (record, reason) => {
  upsertGenerationTask(aTask({ id: 'own', taskId: 'v2_other' }));
  await expect(resaveHistoryRecord(context, record)).rejects.toThrow(reason);
  expect(host.requests).toEqual([]);
});

test.each([
  { task_id: 'image_1', workspace: 'white_bg', actor_user_id: 2 },
  { ...v2, workspace: 'poster', actor_user_id: 2 },
  { task_id: 'dhv_1', query_path: '/client/digital-human/videos/dhv_1', actor_user_id: 1 },
])('the results of %j, which the task route does not know, are saved from the record', async (record) => {
  const queryTask = async () => Promise.reject(new Error('没有找到这条记录'));
  const main = { ...context, api: { ...context.api, queryTask } };
  const made = { ...record, status: 'completed' };
  await expect(resaveHistoryRecord(main, made)).rejects.toThrow('暂时无法获取生成结果');
  const { text } = await resaveHistoryRecord(main, { ...made, result_urls: [RESULT] });
  expect(host.requests).toMatchObject([{ images: [RESULT] }]);
  expect(text).toBe(`已重新保存历史结果到 ${host.requests[0]?.outputDir}`);
  expect(loadGenerationTasks()).toEqual([]);
});

test('a local task whose file is gone is fetched from the service again', async () => {
  const task = aTask({
    page: 'poster',
    taskId: 'image_1',
    status: '已完成',
    resultImages: ['orvx-local://gone'],
  });
  upsertGenerationTask(task);
  host.refuse('orvx-local://gone');
  expect((await resaveLocalTask(context, task)).tone).toBe('success');
  expect([host.saved.length, storedTask(task.id)?.status]).toEqual([1, '已完成']);
});

test.each([true, false])(
  'a task whose reply was lost is saved from the record that names it (in its journal: %s)',
  async (isJournalled) => {
    const entry = aPendingRequest({ id: 'r', generationSubmissionState: 'unknown', status: '等待恢复' });
    upsertGenerationTask(entry);
    if (isJournalled) mergePendingImageRequests('domestic', [entry], currentAccountScope(), POSTER);
    const record = { ...v2, task_id: 'v2_r', query_path: '/client/generation-v2/tasks/v2_r' };
    const api = { ...context.api, queryTask: async () => aResult('r', RESULT) };
    expect((await resaveHistoryRecord({ ...context, api }, record)).tone).toBe('success');
    expect(host.requests.map(({ images }) => images)).toEqual([[RESULT]]);
    expect(storedTask('r')).toMatchObject({ taskId: 'v2_r', status: '已完成' });
    expect(readPendingImageRequests('domestic', currentAccountScope(), POSTER)).toEqual([]);
  },
);

test.each([{ workspace: 'image' }, { task_name: '主图，浅色背景' }])(
  'the picture of %j that can not be saved stays here as unsaved, and is saved whole by the next try',
  async (about) => {
    const record = { ...v2, ...about, task_id: 'v2_r', query_path: '/client/generation-v2/tasks/v2_r' };
    const api = { ...context.api, queryTask: async () => ({ ...aResult('r', RESULT), output_count: 1 }) };
    host.refuse(RESULT);
    expect((await resaveHistoryRecord({ ...context, api }, record)).tone).toBe('error');
    const unsaved = storedTask('r');
    expect(unsaved?.status).toBe('保存失败');
    host.refuse();
    expect((await resaveLocalTask({ ...context, api }, unsaved as GenerationTask)).tone).toBe('success');
    expect([storedTask('r')?.status, host.saved.length]).toEqual(['已完成', 1]);
  },
);

test('a video job is saved only when the reply is about the same job and SKU', async () => {
  const save = (record: object) => resaveVideoEntry(context, { record: { task_id: JOB, ...record } });
  await expect(save({ model_id: 'wan_3_0_prime_480p' })).rejects.toThrow('视频回执与原任务不一致');
  await expect(save({ actor_user_id: 2 })).rejects.toThrow('请切换到生成这条视频的账号');
  expect((await save({ model_id: job.sku_id })).text).toBe('已重新保存视频');
  expect(host.requests).toMatchObject([{ images: [job.video_url], outputDir: '/pictures/domestic/video' }]);
});

test('the refresh saves an open task once, and leaves claimed and failed ones alone', async () => {
  const statuses = { open: '状态查询暂不可用', claimed: '生成中', failed: '生成失败' } as const;
  for (const [id, status] of Object.entries(statuses)) {
    upsertGenerationTask(aTask({ id, page: 'poster', taskId: `image_${id}`, status, outputDir: `/${id}` }));
  }
  acquireBatchPollTask('claimed');
  const refresh = () => advanceOpenTasks({ ...context, byUser: false });
  await Promise.all([refresh(), refresh()]);
  await refresh();
  expect(host.requests.map(({ outputDir }) => outputDir)).toEqual(['/open']);
});

test('the refresh leaves the progress of a running task to the recovery', async () => {
  const task = aTask({ taskId: 'image_1', status: '生成中', progress: 72, message: '正在生成' });
  upsertGenerationTask(task);
  const queryTask = async () => ({ data: { task_id: 'image_1', status: 'queued' } });
  await advanceOpenTasks({ ...context, api: { ...context.api, queryTask }, byUser: false });
  expect(storedTask(task.id)).toMatchObject({ status: '生成中', progress: 72, message: '正在生成' });
});

test('the refresh saves the paid pictures of a task that failed in part', async () => {
  const task = aTask({
    page: 'multi_image',
    taskId: 'image_1',
    status: '生成中',
    selectedClientModel: 'image_gpt',
    outputCount: '2',
  });
  upsertGenerationTask(task);
  const queryTask = async () => ({ data: { task_id: 'image_1', status: 'failed', result_urls: [RESULT] } });
  await advanceOpenTasks({ ...context, api: { ...context.api, queryTask }, byUser: false });
  expect([host.saved.length, storedTask(task.id)?.status]).toEqual([1, '部分完成']);
});
