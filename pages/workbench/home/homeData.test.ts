import { expect, it } from 'vitest';
import { routeHomeCommand } from './homeCommand';
import { recentTask, storedTasks, taskCounts } from './recentTaskSummary';

it.each([
  ['做口播视频', 'copywriting'],
  ['白底商品图片', 'multi_image'],
  ['做白底图', 'white'],
  ['SKU 组合', 'sku_image'],
  ['去掉暗水印', 'hidden_watermark_remove'],
  ['去水印', 'watermark_remove'],
  ['让模特换个动作', 'video'],
  ['随便看看', 'task_center'],
  ['  ', null],
])('"%s" leads to %s', (command, target) => {
  expect(routeHomeCommand(command)).toBe(target);
});

it('reads tasks in every form they were stored in', () => {
  for (const text of ['[{"id":"a"}]', '{"tasks":[{"id":"a"}]}', '{"items":[{"id":"a"},null]}']) {
    expect(storedTasks(text)).toEqual([{ id: 'a' }]);
  }
  expect(storedTasks('not json')).toEqual([]);
  expect(storedTasks(null)).toEqual([]);
});

it('counts what runs and what needs the user', () => {
  const tasks = ['排队中', '生成中', '处理超时', 'FAILED', '已完成', '提交已停止等待'].map((status) => ({
    status,
  }));
  expect(taskCounts(tasks)).toEqual({ running: 2, failed: 2 });
});

it('counts no refused picture that has been made since', () => {
  const task = (id: string, status: string, details = {}) => ({ id, status, createdAt: id, details });
  const key = { pictureKey: 'cup' };
  const refused = [task('1', '提交失败', key), task('2', '提交失败'), task('4', '提交失败', key)];
  expect(taskCounts([...refused, task('3', '已完成', key)]).failed).toBe(2);
  expect(taskCounts([...refused, task('5', '生成中', { replaySourceTaskId: '2' })]).failed).toBe(2);
  const tasks = [...refused, task('3', '已完成', key)];
  const words = tasks.map((each, place) => recentTask(each, place, tasks).status);
  expect(words).toEqual(['已重新生成', '生成失败', '生成失败', '生成完成']);
});

it.each([
  [{ status: '生成失败', chargedPoints: '0' }, '未扣点'],
  [{ status: '生成完成', chargedPoints: '0' }, '0 点'],
  [{ workspace: 'video', estimatedPoints: 2.4 }, '3 点'],
  [{ workspace: 'white', estimatedPoints: 2.4, chargedPoints: '' }, '2.4 点'],
  [{}, '-'],
])('shows the points of %o as %s', (task, points) => {
  expect(recentTask(task, 0, []).points).toBe(points);
});

it('names a task by its first available field', () => {
  expect(recentTask({ taskName: ' ', title: '精华瓶' }, 0, []).name).toBe('精华瓶');
  expect(recentTask({ taskId: 'imageq_8f2a41' }, 0, []).name).toBe('任务尾号 8f2a41');
  expect(recentTask({}, 4, [])).toMatchObject({ name: '生成任务', key: '4' });
});

it('shows an icon in place of a video, which no picture can show', () => {
  const resultImages = ['orvx-preview://saved'];
  const shown = ({ isVideo, image }: ReturnType<typeof recentTask>) => [isVideo, image];
  expect(shown(recentTask({ page: 'video', resultImages }, 0, []))).toEqual([true, '']);
  expect(shown(recentTask({ page: 'white', resultImages }, 0, []))).toEqual([false, 'orvx-preview://saved']);
});
