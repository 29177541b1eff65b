import type { PageKey } from '../../../contracts/values/pages';
import type { SavedTemplate } from './SavedTemplate';

export function templateGroupForPage(page: PageKey): string {
  if (page === 'videoBatch') return 'video';
  return ['detail', 'video', 'buyer_show', 'hot_clone'].includes(page) ? page : 'main';
}

/** The first match wins. */
const PAGES_BY_WORKSPACE: readonly (readonly [RegExp, PageKey])[] = [
  [/白底|white/i, 'white'],
  [/小红书/, 'xiaohongshu_note'],
  [/抖音/, 'douyin_post'],
  [/复刻|爆款|clone/i, 'hot_clone'],
  [/买家秀|buyer/i, 'buyer_show'],
  [/海报|单图|poster/i, 'poster'],
];

export function pageForTemplate({ workspace, group }: Pick<SavedTemplate, 'workspace' | 'group'>): PageKey {
  const named = PAGES_BY_WORKSPACE.find(([words]) => words.test(workspace))?.[1];
  return named ?? (group === 'detail' || group === 'video' ? group : 'product');
}
