import type { BusinessMode } from '../../contracts/values/businessMode';
import {
  batchNav,
  crossNav,
  domesticNav,
  type FeatureCatalogueEntry,
  type FeatureCatalogueSection,
  getPageTitle,
  type PageKey,
} from '../../contracts/values/pages';

const movedSections: Readonly<Record<string, string>> = {
  商品素材包: '批量生产',
  素材库: '素材管理',
  上架助手: '素材管理',
  充值中心: '账号与支持',
};

const groupOrder = [
  '工作台',
  '图片创作',
  '视频创作',
  '文案脚本',
  '批量生产',
  '素材管理',
  '任务记录',
  '账号与支持',
];

const imageOrder: readonly PageKey[] = [
  'multi_image',
  'outfit_batch',
  'pose_generation',
  'ecommerce_set_designer',
  'white',
  'sku_image',
  'buyer_show',
  'pose_studio',
];

const guideEntry: FeatureCatalogueEntry = { key: 'guide', label: '帮助与账号' };

/** An item's position in `order`; unlisted items come last. */
const rank = <Item>(order: readonly Item[], item: Item) => {
  const position = order.indexOf(item);
  return position < 0 ? order.length : position;
};

/** Regroups catalogue sections into the navigation's groups, which follow the seller's workflow. */
export function regroupNavSections(sections: readonly FeatureCatalogueSection[]): FeatureCatalogueSection[] {
  const groups = new Map<string, FeatureCatalogueEntry[]>();
  const groupNamed = (title: string) => {
    const items = groups.get(title) ?? [];
    groups.set(title, items);
    return items;
  };
  for (const { title, items } of sections) {
    for (const entry of items) {
      groupNamed(entry.key === 'ai_director' ? '文案脚本' : (movedSections[title] ?? title)).push(entry);
    }
  }
  const support = groupNamed('账号与支持');
  if (!support.some(({ key }) => key === 'guide')) support.push(guideEntry);
  groups.get('图片创作')?.sort((a, b) => rank(imageOrder, a.key) - rank(imageOrder, b.key));
  return [...groups]
    .map(([title, items]) => ({ title, items }))
    .sort((a, b) => rank(groupOrder, a.title) - rank(groupOrder, b.title));
}

/** The groups of the side navigation and of the overview. */
export function sideNavGroups(businessMode: BusinessMode): FeatureCatalogueSection[] {
  const base = businessMode === 'crossBorder' ? crossNav : domesticNav;
  const listed = base.flatMap(({ items }) => items);
  const extra = batchNav
    .flatMap(({ items }) => items)
    .filter(
      (entry) =>
        entry.businessMode === businessMode &&
        (entry.key === 'batch' || entry.key === 'videoBatch') &&
        !listed.some(({ key, businessMode: mode }) => key === entry.key && mode === entry.businessMode),
    );
  return regroupNavSections(extra.length > 0 ? [...base, { title: '商品素材包', items: extra }] : base);
}

/** The breadcrumb: the group, then the page. */
export function breadcrumbOf(
  groups: readonly FeatureCatalogueSection[],
  page: PageKey,
  businessMode: BusinessMode,
): string[] {
  for (const { title, items } of groups) {
    const entry = items.find(({ key }) => key === page);
    if (entry) return [title, entry.label];
  }
  return ['工作区', getPageTitle(page, businessMode)];
}

/** The title that a page is given; those that are only named in the navigation have their name from there. */
export function screenTitle(page: PageKey, businessMode: BusinessMode): string {
  const title = getPageTitle(page, businessMode);
  return title === page ? (breadcrumbOf(sideNavGroups(businessMode), page, businessMode)[1] ?? page) : title;
}
