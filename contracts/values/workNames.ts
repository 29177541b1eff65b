import type { BusinessMode } from './businessMode';
import { normalizeTaskKey, readableCode } from './normalizeTaskKey';
import { batchNav, crossNav, domesticNav, getPageTitle, type PageKey, toolboxNav } from './pages';

/** Words by which records name the work of a page: in keys, in request ids and in labels. The first match counts. */
const WORDS: readonly (readonly [RegExp, PageKey])[] = [
  [/ecommerce_set|电商套图|主图\/商详|商品套图/, 'ecommerce_set_designer'],
  [/outfit|换装/, 'outfit_batch'],
  [/pose_generation|姿势参考/, 'pose_generation'],
  [/^pose|换姿/, 'pose_studio'],
  [/^dh[v_]|digital_human|^tts$|数字人/, 'digital_human'],
  [/^canvas|画布/, 'canvas'],
  [/clone|复刻|爆款/, 'hot_clone'],
  [/(?:^|_)buyer_(?:batch|row|show_batch)|买家秀批量/, 'buyer_show_batch'],
  [/buyer|买家秀/, 'buyer_show'],
  [
    /package|素材包|^[0-9a-f]{8}(?:_[0-9a-f]{4,12})*_\d+_(?:white_bg|(?:main|detail|sku)_images)/,
    'product_package',
  ],
  [/^(?:video_batch|batch_video)|视频批量/, 'videoBatch'],
  [/^batch|批量/, 'batch'],
  [/motion_transfer|动作迁移/, 'motion_transfer'],
  [/upscale|高清/, 'video_upscale'],
  [/subtitle|字幕/, 'video_subtitle_erase'],
  [/replace_person|换人/, 'video_replace_person'],
  [/hidden_watermark|暗水印/, 'hidden_watermark_remove'],
  [/watermark|去水印/, 'watermark_remove'],
  [/xiaohongshu|小红书/, 'xiaohongshu_note'],
  [/douyin|抖音/, 'douyin_post'],
  [/sku|^image$/, 'sku_image'],
  [/white|白底/, 'white'],
  [/product_main|^product$|主图|四图/, 'product'],
  [/detail|详情/, 'detail'],
  [/multi_image|poster|图片生成|多图|单图|海报/, 'multi_image'],
  [/content_agent|script|title_copy|^topic$|文案|脚本|选题/, 'content_agent'],
  [/video|视频/, 'video'],
];

/** Several pages send such requests, so a more exact name counts before these. */
const SHARED: readonly PageKey[] = ['multi_image', 'detail', 'product', 'content_agent', 'video'];

/** The page whose work a record names. The most exact name comes first; none is known for a foreign record. */
export function workPage(names: readonly string[]): PageKey | undefined {
  const keys = names.map(normalizeTaskKey);
  const pages = keys.flatMap((key) => WORDS.find(([words]) => words.test(key))?.[1] ?? []);
  const page = pages.find((each) => !SHARED.includes(each)) ?? pages[0];
  // Both kinds of batch have the same page in a task's record, and in the id of what is made again.
  return page === 'batch' && pages.includes('video') ? 'videoBatch' : page;
}

/** False when only the other market's navigation leads to the page. */
export function isPageOfMarket(page: PageKey, businessMode: BusinessMode): boolean {
  const isListedIn = (market: BusinessMode) =>
    [market === 'crossBorder' ? crossNav : domesticNav, batchNav]
      .flat()
      .flatMap(({ items }) => items)
      .some((entry) => entry.key === page && (entry.businessMode ?? market) === market);
  return isListedIn(businessMode) || !isListedIn(businessMode === 'domestic' ? 'crossBorder' : 'domestic');
}

/** What the navigation of this market calls the page. */
export function pageLabel(page: PageKey, businessMode: BusinessMode): string {
  const own = businessMode === 'crossBorder' ? crossNav : domesticNav;
  const entries = [own, batchNav, domesticNav, toolboxNav].flat().flatMap(({ items }) => items);
  const isOfMarket = (entry: (typeof entries)[number]) =>
    (entry.businessMode ?? businessMode) === businessMode;
  const found = entries.filter(({ key }) => key === page);
  return (found.find(isOfMarket) ?? found[0])?.label ?? getPageTitle(page, businessMode);
}

/** Names a piece of work as its page is called. */
export function workLabel(names: readonly string[], businessMode: BusinessMode): string {
  const page = workPage(names);
  return page ? pageLabel(page, businessMode) : readableCode(names.find(Boolean) ?? '') || '生成任务';
}
