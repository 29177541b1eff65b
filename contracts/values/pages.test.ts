/*
 * Checks what a page key leads to: whether it opens, its title in each market, the workspace it
 * shares and the label stored with a task.
 */
import { expect, it } from 'vitest';
import {
  getPageTitle,
  navigablePageKey,
  navigablePages,
  workspaceKey,
  workspaceLabelForTemplate,
} from './pages';

it('opens the 40 pages that exist, and nothing that only older tasks name', () => {
  // A key that several catalogues list counts once, so only a key new to all of them raises the
  // number.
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
  // `sku_image` has a title but is not among the labelled pages, so it takes the label of
  // `product`.
  expect(workspaceLabelForTemplate('sku_image', 'domestic')).toBe('四图生成');
});
