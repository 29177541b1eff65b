import { assetSearchText } from '../../contracts/values/assetSearchText';
import type { LocalAssetItem } from './localAssets';

interface AssetFilter {
  search?: string;
  /** "all", or the one that is shown. */
  kind?: string;
  source?: string;
}

/** The materials that pass every part of the filter, in their order. */
export function filterAssets(items: readonly LocalAssetItem[], filter: AssetFilter): LocalAssetItem[] {
  const { kind = 'all', source = 'all', search = '' } = filter;
  const query = search.trim().toLowerCase();
  return items.filter(
    (item) =>
      (kind === 'all' || item.kind === kind) &&
      (source === 'all' || item.source === source) &&
      (!query || assetSearchText(item, item.taskId).includes(query)),
  );
}
