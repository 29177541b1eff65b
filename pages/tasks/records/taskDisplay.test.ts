import { beforeEach, expect, it, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { aTask } from '../testing/aTask';
import {
  type GenerationTask,
  isCancelledUnsent,
  isLegacyMultiImageTask,
  isSamePoseTaskIdentity,
} from './GenerationTask';
import { loadGenerationTasks, patchGenerationTask, upsertGenerationTask } from './generationTaskStore';
import { simulatedTaskProgress, waitedText } from './simulatedProgress';
import { runtimeFromStoredTask, setRuntimeStep, toolRuntime, validationRuntime } from './TaskRuntime';
import {
  displayTaskProgress,
  publicGenerationProgressDetail,
  publicImageTaskStatus,
  publicTaskFailureMessage,
  publicTaskStatus,
  statusProgress,
  taskPointDisplay,
} from './taskDisplay';

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 11, 26, 9, 5, 7) });
  openTestPage();
});

it.each([
  ['保存部分失败', '保存部分失败', '保存部分失败'],
  ['保存失败', '保存失败', '保存失败'],
  ['部分完成', '生成完成', '生成完成'],
  ['TIMEOUT', '生成失败', '生成失败'],
  ['queued', '排队中', '排队中'],
  ['uploading', '上传处理中', '上传处理中'],
  ['running', '生成中', '生成中'],
  ['报价中', '报价中', '准备中'],
  ['已取消报价', '已取消报价', '已取消'],
  ['提交中', '生成中', '提交中'],
  ['待保存结果', '生成中', '结果待保存'],
  ['任务回执待核对', '正在恢复连接', '结果待确认'],
  ['等待恢复', '正在恢复连接', '正在恢复连接'],
])('%s is shown as %s, of an image task as %s', (status, word, imageWord) => {
  expect([publicTaskStatus(status), publicImageTaskStatus(status)]).toEqual([word, imageWord]);
});

it.each([
  [{ status_code: 503 }, '当前服务暂不可用，请稍后重试'],
  [{ message: '当前服务暂不可用，请稍后重试' }, '当前服务暂不可用，请稍后重试'],
  [{ message: 'feature_not_configured' }, '该功能处理通道暂未开通，请联系客服处理'],
  [{ data: { message: '生成失败或超时，预扣积分已返还。' } }, '生成失败，预扣积分已返还。'],
  [{ data: { message: '图片未通过审核' } }, '图片未通过审核'],
  [{ data: { status: 3 }, reason: 'KeyError: x_y_z' }, '生成失败，请稍后重试'],
  [{}, '生成失败'],
])('the failure %j says %s', (reply, message) => {
  expect(publicTaskFailureMessage(reply)).toBe(message);
});

it('guesses a progress that never ends by itself', () => {
  expect([1, 101, 401, 900].map((polls) => simulatedTaskProgress(polls))).toEqual([72, 83, 94, 94]);
  expect([1, 201, 801].map((polls) => simulatedTaskProgress(polls, 'video'))).toEqual([35, 64, 92]);
  const told = (fields: object) => displayTaskProgress({ data: { status: 'running', ...fields } }, 1);
  expect([told({}), told({ progress: 80 }), told({ progress: 100 })]).toEqual([72, 80, 94]);
  expect(told({ progress: 100, result_url: 'https://r.test/1' })).toBe(100);
  expect(displayTaskProgress({ status: 'failed' }, 1)).toBe(100);
  expect(['已提交', '排队中', '生成中', '已完成'].map((word) => statusProgress(word, 60))).toEqual([
    40, 50, 60, 100,
  ]);
});

it('says what a running task does, and how long it has taken', () => {
  expect([1, 20, 21, 22].map(waitedText)).toEqual([
    '已等待1秒',
    '已等待57秒',
    '已等待约1分钟',
    '已等待约1分3秒',
  ]);
  const detail = (polls: number) => publicGenerationProgressDetail({ status: 'running' }, polls);
  expect(detail(1)).toBe('AI理解中，正在分析商品素材 72%');
  expect(detail(8)).toBe('正在读取提示词，整理生成要求，已等待21秒，仍在自动查询 75%');
  expect(publicGenerationProgressDetail({ status: 2 }, 1, 'video')).toBe('视频生成完成，正在准备本地预览');
});

const UNKNOWN = '最终扣点以服务端确认为准';
it.each<[Parameters<typeof taskPointDisplay>, string]>([
  [['生成失败', '0', ''], '未扣点'],
  [['生成失败', '', ''], UNKNOWN],
  [['已取消报价', '', '', false, true], '未扣点'],
  [['已取消报价', '2', '', false, true], '2'],
  [['已完成', '12.346', '9'], '12.35'],
  [['已完成', '约 3 点', ''], UNKNOWN],
  [['已完成', '-1', ''], UNKNOWN],
  [['生成中', '', '2.1', true], '3'],
])('the points of %j are %s', (task, text) => {
  expect(taskPointDisplay(...task)).toBe(text);
});

const steps = (task: Partial<GenerationTask>) =>
  runtimeFromStoredTask(aTask(task)).logs.map(({ status, detail = '' }) => `${status} ${detail}`.trim());

it('tells from a record how far it has come', () => {
  expect(steps({ status: '生成失败', progress: 40, details: { 上传图片: '2 张' } })).toEqual([
    'done 已读取 2 张',
    'done 已上传 2 张',
    'failed 任务失败',
    'pending',
    'pending',
  ]);
  expect(steps({ page: 'batch', status: '生成失败', progress: 96, message: '超时' }).at(-1)).toBe(
    'failed 超时',
  );
  expect(steps({ status: '生成中', taskId: 'image_123456' })[2]).toBe('active 任务尾号 123456');
});

it('keeps the times of a record in its step log', () => {
  upsertGenerationTask(aTask({ status: '上传素材', progress: 20 }));
  vi.advanceTimersByTime(60_000);
  patchGenerationTask('request-1', { status: '生成中', progress: 60 });
  const [task] = loadGenerationTasks();
  expect(task?.runtimeLogs?.map(({ status, time }) => `${status} ${time}`)).toEqual([
    'done 09:05:07',
    'done 09:05:07',
    'done 09:06:07',
    'active 09:06:07',
    'pending --:--:--',
  ]);
});

it('moves a page through its steps, and leaves the earlier picture alone', () => {
  const idle = toolRuntime();
  const failed = setRuntimeStep(idle, 0, 'failed', 'x');
  const submitting = setRuntimeStep(failed, 2, 'active');
  expect(submitting.logs.map(({ status }) => status)).toEqual([
    'failed',
    'done',
    'active',
    'pending',
    'pending',
  ]);
  expect(idle).toEqual(toolRuntime());
  expect(validationRuntime('请上传图片')).toMatchObject({
    status: 'failed',
    message: '请上传图片',
    logs: [{ status: 'failed', detail: '请上传图片', time: '09:05:07' }, {}, {}, {}, {}],
  });
});

it('knows a quote that was given up', () => {
  const quote = {
    generationRoute: 'v2',
    generationSubmissionState: 'unconfirmed',
    status: '已放弃报价',
  } as const;
  expect(isCancelledUnsent(aTask(quote))).toBe(true);
  expect(isCancelledUnsent(aTask({ ...quote, taskId: 'v2_1' }))).toBe(false);
});

it('knows the older tasks that anybody may save', () => {
  const payload = { client_request_id: 'request-1' };
  const task = { taskId: 'image_1', regenerateRequest: { submitMethod: 'generation', payload } } as const;
  expect(isLegacyMultiImageTask(aTask(task))).toBe(true);
  for (const other of [{ id: 'x' }, { resultIndex: 0 }, { taskId: 'imageq_1' }, { page: 'white' } as const]) {
    expect(isLegacyMultiImageTask(aTask({ ...task, ...other }))).toBe(false);
  }
});

it('tells two pose requests of one id apart by what both know', () => {
  const known = aTask({ taskId: 'a', outputDir: '/moved', details: { poseLegacyOriginalOutputDir: '/out' } });
  expect(isSamePoseTaskIdentity(known, aTask({ outputDir: '/out', generationBatchId: 'b' }))).toBe(true);
  expect(isSamePoseTaskIdentity(known, aTask({ taskId: 'b' }))).toBe(false);
  expect(isSamePoseTaskIdentity(known, aTask({ outputDir: '/moved' }))).toBe(false);
});
