import { expect, test } from 'vitest';
import { historyRecordKindLabel, taskKindLabel, unifyImageSetName, usageLogTime } from './recordLabels';

test('the image set has one name, whatever a record calls it', () => {
  expect(unifyImageSetName('电商套图设计器 · 主图/商详设计')).toBe('商品套图 · 商品套图');
  expect(historyRecordKindLabel({ taskType: 'ecommerce_set' }, 'multi_image', 'domestic')).toBe('商品套图');
  expect(historyRecordKindLabel({ task_type: 'other' }, '自定义', 'domestic')).toBe('自定义');
  const task = { id: 'a', businessMode: 'domestic', workspace: '自定义' } as const;
  expect(taskKindLabel({ ...task, page: 'ecommerce_set_designer' })).toBe('商品套图');
  expect(taskKindLabel(task)).toBe('自定义');
});

test.each([
  [{ task_type: 'douyin_post' }, '抖音图文生成'],
  [{ task_kind: 'pose' }, '模特换姿'],
  [{ task_type: 'canvas', workspace: 'white_bg' }, '白底图'],
  [{ task_type: 'tts' }, '白底图'],
])('the record %o is named %s', (record, label) => {
  expect(historyRecordKindLabel(record, 'white_bg', 'domestic')).toBe(label);
});

test.each([
  [
    { charged_at: new Date(2025, 0, 31, 0, 5, 7).toISOString(), created_at: '2025-01-30T09:00:00' },
    '2025/1/31 00:05:07',
  ],
  [{ time: '昨天' }, '昨天'],
  [{}, '-'],
])('the time of %o is %s', (record, text) => expect(usageLogTime(record)).toBe(text));
