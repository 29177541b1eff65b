import { beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { rememberDefaultOutputRoot } from '../../api/outputFolders';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { writeGenerationTasks } from '../../tasks/records/generationTaskStore';
import { aTask } from '../../tasks/testing/aTask';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { imageCalls } from '../../tasks/testing/imageCalls';
import type { ResaveContext } from '../resave/ResaveContext';
import { agentResultFiles, agentResultText } from './agentResult';
import { downloadTaskResult } from './downloadTaskResult';
import { failureReasonText } from './failureReasonText';
import { fetchTaskCenterRecords } from './fetchTaskCenterRecords';
import type { TaskCenterRow } from './TaskCenterRow';

beforeEach(() => void openTestPage());

const answer = (reply: unknown) => async () => {
  if (reply instanceof Error) throw reply;
  return reply;
};
const fetchWith = (history: unknown, requests: unknown) =>
  fetchTaskCenterRecords({ fetchAccountHistory: answer(history), agentAccessJson: answer(requests) });
const httpError = (status: number) => Object.assign(Object.create(ApiRequestError.prototype), { status });
const agent = (agent_request_id: string, more = {}) => ({
  source: 'external_agent',
  agent_request_id,
  ...more,
});

test("an agent's request has one row, which shows how its slicing stands", async () => {
  const slicing = { status: 'processing_result', result_processing: { kind: 'grid_slice' } };
  const { tasks } = await fetchWith(
    {
      items: [
        { task_id: 't' },
        agent('a', { status: 'completed', feature_key: 'white', business_mode: 'cross' }),
      ],
    },
    { items: [agent('a', slicing), agent('b'), agent('b', { status: 'failed' }), { agent_request_id: 'c' }] },
  );
  expect(tasks.map((row) => [row.agentRequestId, row.statusText, row.page, row.businessMode])).toEqual([
    [undefined, '已完成', undefined, undefined],
    ['a', '正在保存成品', 'white', 'crossBorder'],
    ['b', '结果待核对', undefined, undefined],
  ]);
});

test('a task that is here and at the service has one row, with what each knows better', async () => {
  beginAccountScope({ actor_user_id: 1 });
  // Of one moment, so that the list keeps their order.
  const now = isoNow();
  const own = {
    createdAt: now,
    updatedAt: now,
    estimatedPoints: '2',
    chargedPoints: '2',
    title: '杯子',
    generationBatchId: 'set',
  };
  writeGenerationTasks([
    aTask({ ...own, id: 'a', taskId: 'image_a', status: '保存失败' }),
    aTask({ ...own, id: 'lost', status: '提交已停止等待' }),
    // Sums up the others, so it has no row.
    aTask({ ...own, id: 'set', title: '套图', chargedPoints: '4', status: '已完成' }),
    aTask({ ...own, id: 'other', taskId: 'image_other', status: '已完成' }),
    ...[1, 2].map((part) => aTask({ ...own, id: `part-${part}`, taskId: 'image_parts', status: '已完成' })),
  ]);
  const record = { status: 'completed', charged_points: 1.5, duration: 9, task_name: '把商品放在白底上' };
  const { tasks } = await fetchWith(
    [
      { ...record, task_id: 'image_a', client_request_id: 'a', actor_user_id: 1 },
      { ...record, task_id: 'image_lost', client_request_id: 'lost' },
      { ...record, task_id: 'image_parts', charged_points: 4 },
      // The same request twice, and a request id with another task: both may be charges of their own.
      { ...record, task_id: 'image_again', client_request_id: 'lost' },
      { ...record, task_id: 'image_b', client_request_id: 'other' },
      { ...record, task_id: 'image_other', actor_user_id: 2 },
    ],
    [],
  );
  const shown = tasks.map((row) => [row.name, row.taskId, row.statusText, row.chargedPoints, row.duration]);
  expect(shown).toEqual([
    ['杯子', 'image_a', '保存失败', '1.5', '9'],
    ['杯子', 'image_lost', '已完成', '1.5', '9'],
    ['杯子', 'image_other', '已完成', '2', '-'],
    ['杯子', 'image_parts', '已完成', '2', '-'],
    ['杯子', 'image_parts', '已完成', '2', '-'],
    ...['image_again', 'image_b', 'image_other'].map((id) => [record.task_name, id, '已完成', '1.5', '9']),
  ]);
});

test('a product keeps its name, whatever words are in it, and a key is no name', async () => {
  beginAccountScope({ actor_user_id: 1 });
  writeGenerationTasks([aTask({ title: 'canvas-bag' })]);
  const records = [
    { workspace: 'xiaohongshu_note', task_name: 'white-mug' },
    { workspace: 'white_bg', task_name: 'white_bg' },
  ];
  const { tasks } = await fetchWith(records, []);
  expect(tasks.map(({ name }) => name)).toEqual(['canvas-bag', 'white-mug', '白底图']);
});

test('a press has no row beside those of its requests, and a restored task keeps its date', async () => {
  beginAccountScope({ actor_user_id: 1 });
  const summary = { details: { taskRole: 'split_summary' }, status: '已完成' } as const;
  writeGenerationTasks([
    aTask({ ...summary, id: 'press' }),
    aTask({ id: 'part', taskId: 'image_part', details: { parentRequestId: 'press' } }),
    aTask({ ...summary, id: 'unsent' }),
    aTask({ id: 'unlisted', details: { outfitOriginalCreatedAt: '2019-12-31T00:00:00Z' } }),
  ]);
  const created_at = '2020-01-01T00:00:00Z';
  const { tasks } = await fetchWith([{ task_id: 'image_part', created_at }], []);
  expect(tasks.map(({ taskId }) => taskId)).toEqual(['unsent', 'image_part', 'unlisted']);
  expect(tasks[1]).toMatchObject({ createdAt: created_at });
});

test.each<[string, Partial<GenerationTask>]>([
  ['running 提交中', { status: '提交中', generationSubmissionState: 'unconfirmed' }],
  ['running 保存中', { status: '保存中', taskId: 'image_1' }],
  ['failed 保存失败', { status: '保存失败', taskId: 'image_1' }],
  ['unknown 等待继续生成', { status: '待确认报价', generationSubmissionState: 'unconfirmed' }],
  ['unknown 结果待核查', { status: '提交已停止等待', generationSubmissionState: 'support_required' }],
])('the queue lists as %s what its card calls so: %j', async (shown, fields) => {
  beginAccountScope({ actor_user_id: 1 });
  writeGenerationTasks([aTask(fields)]);
  const [row] = (await fetchWith([], [])).tasks;
  expect(`${row?.status} ${row?.statusText}`).toBe(shown);
});

const session = { access_token: 'token', actor_user_id: 1 };
const download = (row: TaskCenterRow, reply: unknown = {}) => {
  const api = { ...imageCalls({}), queryTask: answer(reply), getTolmoVideoJob: answer({}) };
  return downloadTaskResult(api as ResaveContext['api'], session, row);
};

test('all pictures of a request are saved: of this computer from their files, else from the service', async () => {
  beginAccountScope({ actor_user_id: 1 });
  rememberDefaultOutputRoot('/pictures');
  const host = fakeSaving({ platform: 'linux' });
  const resultImages = [1, 2, 3].map((number) => `orvx-local://file/${number}.png`);
  const result_urls = [1, 2].map((number) => `https://cdn.example.com/${number}.png`);
  writeGenerationTasks([aTask({ taskId: 'image_1', status: '已完成', resultImages, outputDir: '/own' })]);
  const service = { task_id: 'image_2', business_mode: 'cross', workspace: 'poster', result_urls };
  const { tasks } = await fetchWith(
    [{ task_id: 'image_1', result_urls: ['https://cdn.example.com/collage.png'] }, service],
    [],
  );
  for (const row of tasks)
    expect(await download(row, { ...service, status: 'completed' })).toMatchObject({ tone: 'success' });
  expect(host.requests.map(({ images, outputDir }) => [outputDir, images])).toEqual([
    ['/own', resultImages],
    ['/pictures/cross_border/poster', result_urls],
  ]);
});

test('tasks are sorted by their time, whatever its zone', async () => {
  const times = ['2026-12-26T09:00:00Z', '2026-12-26T16:30:00+08:00', '2026-12-26T08:00:00Z'];
  const { tasks } = await fetchWith(times.map((created_at) => ({ created_at })).reverse(), []);
  expect(tasks.map(({ createdAt }) => createdAt)).toEqual(times);
});

test.each([
  [[], httpError(404), ''],
  [[], {}, '外部助手任务暂未取得'],
  [httpError(500), httpError(500), '云端任务记录暂未取得；外部助手任务暂未取得'],
])('failing sources give a warning (%#)', async (history, requests, warning) => {
  expect((await fetchWith(history, requests)).warning).toBe(warning);
});

test.each([
  ['completed', '任务状态异常，请重新提交或联系客服'],
  ['Output-Moderation', '生成结果未通过内容安全审核，请调整素材或描述后重试'],
  ['processor_not_ready', '该功能处理通道暂未开通，请联系客服处理'],
  ['worker_timeout', '处理超时，请稍后重试'],
  ['generate_image_failed', '图片生成失败，请稍后重试或调整素材'],
  ['generation_failed', '生成失败，请稍后重试'],
  ['素材 error', '素材 error'],
  ['constructor', 'constructor'],
])('the failure %s reads %s', (reason, text) => expect(failureReasonText(reason)).toBe(text));

test("an agent's result lists each text and file once, and no unsafe link", () => {
  expect(agentResultText({ data: { title: '甲', text: '甲', topics: ['#杯', ' '] } })).toBe(
    '甲\n\n话题：\n#杯',
  );
  const files = agentResultFiles({
    files: ['https://x/a.png', { url: 'https://x/a.png' }, 'javascript:alert(1)', 'https://me:pw@x/b.png'],
    image_urls: ['https://x/collage.png'],
    result_processing: { kind: 'grid_slice' },
    processing: { files: [{ relative_path: '1.png' }], source: { relative_path: 'source.png' } },
  });
  expect(files.map(({ kind, name, url }) => `${kind} ${name || url}`)).toEqual([
    'result https://x/a.png',
    'result 1.png',
    'source source.png',
  ]);
});

test.each([
  ['https://cdn.example.com/a.mp4', { ok: true }, '视频已保存'],
  ['https://cdn.example.com/a.mp4', { canceled: true }, ''],
  ['https://cdn.example.com/a.mp4', { error: '磁盘空间不足' }, '磁盘空间不足'],
  ['https://cdn.example.com/a.mp4', new Error('closed'), '视频保存未完成，请检查网络和保存目录'],
  ['http://127.0.0.1/a.mp4', { ok: true }, '结果链接不可直接保存，请到历史记录重新保存'],
])('saving the video %s with the host reply %j says "%s"', async (resultUrl, reply, message) => {
  vi.stubGlobal('orvanta', { saveVideoToolResult: answer(reply) });
  const row = { id: 'a', type: '视频', resultUrl, request: {} } as TaskCenterRow;
  expect((await download(row)).text).toBe(message);
});
