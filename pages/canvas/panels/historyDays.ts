import type { LocalAssetItem } from '../../library/localAssets';

export type HistorySort = 'newest' | 'oldest';

export interface HistoryDay {
  day: string;
  /** Also those beyond the visible count. */
  assets: LocalAssetItem[];
  visible: LocalAssetItem[];
}

/** China keeps one offset all year. */
const CHINA_OFFSET_MS = 8 * 60 * 60 * 1000;

const timeOf = ({ createdAt, updatedAt }: LocalAssetItem): number => Date.parse(createdAt || updatedAt || '');

export function historyDayKey(asset: LocalAssetItem): string {
  const time = timeOf(asset);
  return Number.isNaN(time) ? '未知日期' : new Date(time + CHINA_OFFSET_MS).toISOString().slice(0, 10);
}

/** The assets of one kind, each id once. Those without a valid time come last in both orders. */
export function sortHistory(
  assets: readonly LocalAssetItem[],
  kind: string,
  sort: HistorySort,
): LocalAssetItem[] {
  const entries = new Map<string, { asset: LocalAssetItem; rank: number }>();
  for (const asset of assets) {
    if (asset.kind !== kind || entries.has(asset.id)) continue;
    const time = timeOf(asset) * (sort === 'newest' ? -1 : 1);
    entries.set(asset.id, { asset, rank: Number.isNaN(time) ? Number.MAX_SAFE_INTEGER : time });
  }
  return [...entries.values()]
    .sort((a, b) => a.rank - b.rank || (a.asset.id < b.asset.id ? -1 : 1))
    .map(({ asset }) => asset);
}

/** The days that have an asset among the first `visibleCount` of a sorted list. */
export function groupByDay(sorted: readonly LocalAssetItem[], visibleCount: number): HistoryDay[] {
  const days: HistoryDay[] = [];
  for (const [index, asset] of sorted.entries()) {
    const day = historyDayKey(asset);
    let group = days.at(-1);
    if (group?.day !== day) {
      if (index >= visibleCount) break;
      group = { day, assets: [], visible: [] };
      days.push(group);
    }
    group.assets.push(asset);
    if (index < visibleCount) group.visible.push(asset);
  }
  return days;
}
