import { expect, it } from 'vitest';
import {
  displayWorkspaceLabel,
  getPageTitle,
  navigablePageKey,
  navigablePages,
  workspaceKey,
  workspaceLabelForTemplate,
} from './pages';

it('opens the 40 pages that exist, and nothing that only older tasks name', () => {
  expect(navigablePages.size).toBe(40);
  for (const key of [
    'usage',
    'product',
    'product_main_ai',
    'detail',
    'settings',
    'toString',
    '',
    undefined,
  ]) {
    expect(navigablePageKey(key)).toBeUndefined();
  }
  expect(navigablePageKey('points')).toBe('points');
});

it('names a page for its market', () => {
  expect(getPageTitle('video', 'domestic')).toBe('视频生成');
  expect(getPageTitle('video', 'crossBorder')).toBe('跨境视频');
  expect(getPageTitle('ai_director', 'domestic')).toBe('ai_director');
});

it('keeps subtitle erasing and the tools page in one workspace', () => {
  expect(workspaceKey('domestic', 'video_subtitle_erase')).toBe(workspaceKey('domestic', 'video_tools'));
  expect(workspaceKey('domestic', 'video_tools')).not.toBe(workspaceKey('crossBorder', 'video_tools'));
});

it('stores the label of the workspace that made a task', () => {
  expect(workspaceLabelForTemplate('videoBatch', 'domestic')).toBe('视频生成');
  expect(workspaceLabelForTemplate('poster', 'crossBorder')).toBe('跨境图片生成');
  expect(workspaceLabelForTemplate('sku_image', 'domestic')).toBe('四图生成');
});

it.each([
  ['', '生成任务'],
  ['电商套图设计器', '商品套图'],
  ['Product Main', '四图生成'],
  ['主图/商详设计', '商品套图'],
  ['detail-page', '详情页图片'],
  ['多图生成', '图片生成'],
  ['buyer_show', '买家秀生成'],
  ['买家秀批量', '买家秀批量'],
  ['video_batch', '视频生成'],
  ['模特换姿', '模特换姿'],
  ['批量换装', '批量换装'],
  ['image', 'SKU 图片生成'],
])('shows the workspace "%s" as "%s"', (name, label) => {
  expect(displayWorkspaceLabel(name, 'domestic')).toBe(label);
});
