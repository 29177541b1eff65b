/*
 * Holds the page keys, their titles by market and the navigation catalogues, and answers lookups
 * on them. The keys of `titles` form `PageKey`, which types the other tables, so a new page starts
 * there. `section` turns short rows into catalogue entries, and the set of pages that can be
 * opened is gathered from those catalogues plus a few keys added by hand, so it has to be built
 * after them. A value of unknown type becomes a `PageKey` through `navigablePageKey`; the
 * functions for titles, workspaces and labels expect a key that is already known.
 */
import type { BusinessMode } from './businessMode';
import { type WorkspaceLabel, workspaceLabel } from './workspaces';

/**
 * Every page by its key. A pair of titles is for the domestic and the cross-border market; a page without a
 * title is named by its key, and by its entry in the catalogues below.
 */
const titles = {
  dashboard: '工作台',
  canvas: '创作画布',
  ai_agent_workflow: '',
  ai_director: '',
  agent_access: '外部 Agent',
  multi_image: '图片生成',
  pose_generation: '姿势参考生图',
  ecommerce_set_designer: '商品套图',
  white: '白底图',
  sku_image: 'SKU 图片生成',
  buyer_show: '买家秀生成',
  pose_studio: '模特换姿',
  outfit_batch: '批量换装',
  hot_clone: '一键复刻爆款',
  video: ['视频生成', '跨境视频'],
  motion_transfer: '动作迁移',
  video_upscale: '',
  video_subtitle_erase: '',
  video_tools: '',
  video_replace_person: '视频换人',
  digital_human: '数字人口播',
  watermark_remove: ['视频去水印', '视频链接下载'],
  hidden_watermark_remove: '暗水印去除',
  xiaohongshu_note: '小红书笔记生成',
  douyin_post: '抖音图文生成',
  product_package: '一键商品素材包',
  buyer_show_batch: '买家秀批量',
  batch: ['批量任务', '跨境批量'],
  videoBatch: ['视频批量', '跨境视频批量'],
  dou_shop_collector: '抖店榜单采集器',
  asset_library: '资产库',
  style_library: '风格库',
  templates: ['模板库', '跨境模板'],
  task_center: '统一任务队列',
  history: ['历史结果', '跨境历史'],
  account: '账号中心',
  points: '账号点数',
  recharge: '充值中心',
  tickets: '工单中心',
  guide: '使用指南',
  // Keys of stored tasks and templates that no longer have a page.
  usage: '最近的消耗日志',
  content_agent: '文案脚本',
  video_replace: '',
  video_replace_face: '视频换人',
  video_replace_product: '视频换人',
  product: ['四图生成', '跨境主图'],
  product_main_ai: '四图 AI 智能匹配',
  detail: ['详情页图片', '跨境详情页'],
  poster: ['图片生成', '跨境图片生成'],
  version: '版本记录 / 回退',
  settings: '设置',
} satisfies Record<string, string | readonly [domestic: string, crossBorder: string]>;

/**
 * Derived from the table, so removing a key there makes the compiler point at each row and lookup
 * that still uses it. This relies on `satisfies`: annotating the table as a `Record<string, …>`
 * would widen the type to `string`.
 */
export type PageKey = keyof typeof titles;

/**
 * Also true for keys that only stored tasks use, such as `usage`, so it does not tell whether a
 * page can be opened. `Object.hasOwn` skips inherited names, which keeps `toString` out.
 */
export const isPageKey = (key: string): key is PageKey => Object.hasOwn(titles, key);

/**
 * The key alone does not identify an entry: `batch` is listed once for each market, with a
 * different label and mode.
 */
export interface FeatureCatalogueEntry {
  readonly key: PageKey;
  /**
   * Independent of the page's title: `history` is listed as 历史记录 in the domestic catalogue but
   * titled 历史结果.
   */
  readonly label: string;
  /** Opens the page in this business mode; without one, navigation chooses the mode. */
  readonly businessMode?: BusinessMode;
  /** Keeps the entry out of the navigation. */
  readonly disabledReason?: string;
}

export interface FeatureCatalogueSection {
  readonly title: string;
  readonly items: readonly FeatureCatalogueEntry[];
}

type Row = readonly [PageKey, string, BusinessMode?];

/**
 * A row's own mode wins over the section's, which is only the default. When neither is given, the
 * spread adds nothing and the entry has no `businessMode` property at all, which is how it leaves
 * the choice to navigation.
 */
const section = (title: string, rows: readonly Row[], mode?: BusinessMode): FeatureCatalogueSection => ({
  title,
  items: rows.map(([key, label, businessMode = mode]) => ({
    key,
    label,
    ...(businessMode && { businessMode }),
  })),
});

/**
 * No section here passes a mode, so only the rows that name `domestic` themselves,
 * `buyer_show_batch` and `dou_shop_collector`, are bound to it.
 */
export const domesticNav: readonly FeatureCatalogueSection[] = [
  section('工作台', [
    ['dashboard', '工作台首页'],
    ['canvas', '创作画布'],
    ['ai_agent_workflow', 'Vessa Agent'],
    ['ai_director', 'Vessa编导台'],
  ]),
  section('图片创作', [
    ['multi_image', '图片生成'],
    ['pose_generation', '姿势参考生图'],
    ['ecommerce_set_designer', '商品套图'],
    ['white', '白底图'],
    ['sku_image', 'SKU 图片生成'],
    ['buyer_show', '买家秀生成'],
    ['pose_studio', '模特换姿'],
    ['outfit_batch', '批量换装'],
  ]),
  section('视频创作', [
    ['video', '视频生成'],
    ['motion_transfer', '动作迁移'],
    ['video_upscale', '视频高清'],
    ['video_subtitle_erase', '字幕擦除'],
    ['video_tools', '视频处理'],
    ['video_replace_person', '视频换人'],
    ['digital_human', '数字人口播'],
    ['watermark_remove', '视频去水印'],
    ['hidden_watermark_remove', '暗水印去除'],
  ]),
  section('文案脚本', [
    ['xiaohongshu_note', '小红书笔记生成'],
    ['douyin_post', '抖音图文生成'],
  ]),
  section('商品素材包', [
    ['product_package', '一键商品素材包'],
    ['buyer_show_batch', '买家秀批量', 'domestic'],
  ]),
  section('上架助手', [['dou_shop_collector', '爆款采集', 'domestic']]),
  section('素材库', [
    ['asset_library', '资产库'],
    ['style_library', '风格库'],
    ['templates', '模板库'],
  ]),
  section('任务记录', [
    ['task_center', '统一任务队列'],
    ['history', '历史记录'],
  ]),
  section('充值中心', [
    ['account', '子账号管理'],
    ['points', '账号点数'],
    ['recharge', '充值'],
    ['tickets', '工单'],
  ]),
];

const crossSection = (title: string, rows: readonly Row[]) => section(title, rows, 'crossBorder');

/**
 * Repeats many domestic keys under labels of its own: `asset_library` is 资产库 there and 本机共用素材
 * here. Removing a row does not close its page while another catalogue still lists the key.
 */
export const crossNav: readonly FeatureCatalogueSection[] = [
  crossSection('工作台', [
    ['canvas', '创作画布'],
    ['ai_agent_workflow', 'Vessa Agent'],
  ]),
  crossSection('图片创作', [
    ['multi_image', '图片生成'],
    ['pose_generation', '姿势参考生图'],
    ['white', '白底图'],
    ['sku_image', 'SKU 图片生成'],
    ['buyer_show', '买家秀生成'],
    ['outfit_batch', '批量换装'],
  ]),
  crossSection('视频创作', [
    ['video', '跨境视频'],
    ['motion_transfer', '动作迁移'],
    ['video_upscale', '视频高清'],
    ['video_subtitle_erase', '字幕擦除'],
    ['video_tools', '视频处理'],
    ['video_replace_person', '视频换人'],
  ]),
  crossSection('批量创作', [
    ['buyer_show_batch', '买家秀批量'],
    ['videoBatch', '跨境视频批量'],
  ]),
  crossSection('素材库', [
    ['asset_library', '本机共用素材'],
    ['templates', '跨境模板'],
  ]),
  crossSection('实用工具', [['watermark_remove', '视频链接下载']]),
  crossSection('任务记录', [['history', '跨境历史']]),
  crossSection('充值中心', [
    ['account', '子账号管理'],
    ['points', '账号点数'],
    ['recharge', '充值'],
    ['tickets', '工单'],
  ]),
];

/**
 * Both markets share this one section, so each row has to name its mode.
 */
export const batchNav: readonly FeatureCatalogueSection[] = [
  section('批量模式', [
    ['outfit_batch', '批量换装', 'domestic'],
    ['buyer_show_batch', '买家秀批量', 'domestic'],
    ['batch', '详情页批量', 'domestic'],
    ['batch', '跨境详情页批量', 'crossBorder'],
    ['videoBatch', '国内视频批量', 'domestic'],
    ['videoBatch', '跨境视频批量', 'crossBorder'],
  ]),
];

export const toolboxNav: readonly FeatureCatalogueSection[] = [
  section('工具箱', [['dou_shop_collector', '抖店榜单采集器', 'domestic']]),
];

/** The pages that can be opened, from the client itself and from outside links. */
export const navigablePages: ReadonlySet<string> = new Set([
  ...[domesticNav, crossNav, batchNav, toolboxNav].flat().flatMap(({ items }) => items.map(({ key }) => key)),
  'agent_access',
  'guide',
  'batch',
  'hot_clone',
]);

/**
 * Stricter than `isPageKey`: a key of stored tasks without a page gives `undefined`, as does a
 * value that is not text.
 */
export function navigablePageKey(value: unknown): PageKey | undefined {
  // The cast holds because the set is filled from typed catalogue entries and from literals that
  // are keys of `titles`. The compiler does not check those literals, as the set is declared with
  // `string`.
  return typeof value === 'string' && navigablePages.has(value) ? (value as PageKey) : undefined;
}

export function getPageTitle(page: PageKey, businessMode: BusinessMode): string {
  const title: string | readonly [string, string] = titles[page];
  // `||` rather than `??`, because a page without a title has an empty text, which `??` would
  // return.
  if (typeof title === 'string') return title || page;
  return businessMode === 'crossBorder' ? title[1] : title[0];
}

/**
 * What the video studio opens with.
 * @public
 */
export const videoEntryByPage: { readonly [page in PageKey]?: string } = {
  video: 'general',
  motion_transfer: 'motion_transfer',
  video_upscale: 'upscale',
  video_replace: 'replace_person',
  video_replace_face: 'replace_person',
  video_replace_person: 'replace_person',
  video_replace_product: 'replace_person',
};

/** Names one kept page. Erasing subtitles is a tool of the tools page, so both keys share it. */
export function workspaceKey(businessMode: BusinessMode, page: PageKey): string {
  // The mode is part of the key, so one page keeps a separate workspace in each market:
  // `domestic:video_tools` and `crossBorder:video_tools`.
  return `${businessMode}:${page === 'video_subtitle_erase' ? 'video_tools' : page}`;
}

const descriptions: { readonly [page in PageKey]?: string } = {
  product: '一键直出 4 张图片方案。',
  detail: '一键直出9张超高清详情页。',
  ecommerce_set_designer: '独立设计主图套图和详情页套图，逐图编辑提示词与引用图。',
  white: '生成纯白背景商品图，主体居中、边缘干净。',
  poster: '上传参考图或输入提示词，生成单张图片。',
  sku_image: '生成一件装、两件装、多件装等商品规格图。',
  multi_image: '上传参考图或输入提示词，生成 1-10 张图片。',
  product_package: '按固定流程生成主图、白底图、详情页和 SKU 素材包。',
  buyer_show: '上传买家秀参考图和商品图，生成真实用户返图风格照片。',
  buyer_show_batch: '批量导入商品图，每个任务可单独指定买家秀参考图。',
  pose_studio: '选择模特姿势参考，逐个生成独立的换姿图片。',
  pose_generation: '上传参考图片、填写提示词并绑定姿势库，自动分配姿势生成多张图片。',
  content_agent: '生成脚本文案、口播、小红书、抖音图文和营销配文。',
  xiaohongshu_note: '生成小红书种草图文内容包。',
  douyin_post: '生成抖音图文/图集内容包。',
  hot_clone: '参考爆款结构，使用自有商品生成新图片。',
  motion_transfer: '上传主体图片和动作参考视频，生成动作参考迁移视频。',
  digital_human: '上传数字人图片，生成口播视频、音频和字幕。',
  watermark_remove: '粘贴视频链接，提交后自动处理并保存结果。',
  hidden_watermark_remove: '粘贴公开视频链接，查询暗水印处理结果地址。',
  dou_shop_collector: '查看本地服务状态，导入爆款参考数据。',
  task_center: '汇总图片、视频、文案、工具箱和去水印任务。',
  asset_library: '集中管理 AI 生成资产、上传资产和风格库引用。',
  style_library: '管理主图、详情页、海报和视频可复用风格。',
  video: '上传参考图，一键生成高清视频。',
  videoBatch: '按多个脚本文案批量生成视频。',
};

/** The line under the title of a generation page. */
export function workspaceDescription(page: PageKey, businessMode: BusinessMode): string {
  // Returns before `descriptions` is read, so an edit in that table shows only in the domestic
  // market.
  if (businessMode === 'crossBorder') {
    return page === 'detail'
      ? '按平台、市场和语言生成本地化详情页方案。'
      : '按平台、市场和语言组织跨境素材。';
  }
  return descriptions[page] ?? '当前工作区';
}

/** Where the label that tasks and templates store differs from the page's title. */
const storedLabels: { readonly [page in PageKey]?: PageKey } = { videoBatch: 'video' };

/**
 * `videoBatch` has to stay listed although its label comes from another page: `storedLabels` is
 * consulted only for members of this set, and without it the page would be stored under the label
 * of `product`.
 */
const labelledPages: ReadonlySet<PageKey> = new Set([
  'ecommerce_set_designer',
  'detail',
  'white',
  'video',
  'videoBatch',
  'batch',
  'multi_image',
  'poster',
  'buyer_show',
  'buyer_show_batch',
  'xiaohongshu_note',
  'douyin_post',
  'hot_clone',
]);

/** The workspace label that tasks and templates store; every page without one of its own counts as main images. */
export function workspaceLabelForTemplate(page: PageKey, businessMode: BusinessMode): WorkspaceLabel {
  // Picks a page rather than a text, so one entry serves both markets: `videoBatch` becomes
  // `video`, which then gives 视频生成 or 跨境视频 as its title.
  const shown = labelledPages.has(page) ? (storedLabels[page] ?? page) : 'product';
  // The label is made from the page's title, so rewording the title of a labelled page, or of
  // `product`, also changes what is passed on for storing.
  return workspaceLabel(getPageTitle(shown, businessMode));
}
