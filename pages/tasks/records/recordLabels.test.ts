import { expect, test } from 'vitest';
import type { PageKey } from '../../../contracts/values/pages';
import { aTask, type TaskFields } from '../testing/aTask';
import { recordKindLabel, taskKindLabel, taskPage, unifyImageSetName, usageLogTime } from './recordLabels';

test('the image set has one name, whatever a record calls it', () => {
  expect(unifyImageSetName('电商套图设计器 · 主图/商详设计')).toBe('商品套图 · 商品套图');
  expect(recordKindLabel({ taskType: 'ecommerce_set', workspace: 'multi_image' })).toBe('商品套图');
});

test.each([
  [{ task_type: 'douyin_post' }, '抖音图文生成'],
  [{ task_kind: 'pose', client_request_id: 'pose:1' }, '模特换姿'],
  [{ client_request_id: 'outfit-pair-1766800000000-1a2b3c4d', workspace: 'poster' }, '批量换装'],
  [{ task_type: 'video', business_mode: 'cross' }, '跨境视频'],
  [{ client_request_id: 'batch-replay-1766800000000-1a2b3c4d', workspace: 'video' }, '国内视频批量'],
  [{ workspace: '自定义' }, '自定义'],
  [{}, '生成任务'],
])('the record %o is named %s', (record, label) => expect(recordKindLabel(record)).toBe(label));

test.each<[TaskFields, string]>([
  [{ page: 'ecommerce_set_designer' }, '商品套图'],
  [{ page: 'batch', workspace: '详情页图片' }, '详情页批量'],
  [{ page: 'batch', workspace: '跨境视频', businessMode: 'crossBorder' }, '跨境视频批量'],
  [{ page: undefined, workspace: '自定义' }, '自定义'],
  [{ page: 'later_page' as PageKey, workspace: '图片生成' }, '图片生成'],
])('the task %o is named %s', (fields, label) => expect(taskKindLabel(aTask(fields))).toBe(label));

test("a batch's videos lead to the page for videos", () => {
  const pages = ['跨境视频', '跨境详情页'].map((workspace) => taskPage(aTask({ page: 'batch', workspace })));
  expect(pages).toEqual(['videoBatch', 'batch']);
});

test.each([
  [
    { charged_at: new Date(2025, 0, 31, 0, 5, 7).toISOString(), created_at: '2025-01-30T09:00:00' },
    '2025/1/31 00:05:07',
  ],
  [{ time: '昨天' }, '昨天'],
  [{}, '-'],
])('the time of %o is %s', (record, text) => expect(usageLogTime(record)).toBe(text));
