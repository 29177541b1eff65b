import type { LocalAssetItem } from './localAssets';

export interface AssetFilter {
  query: string;
  /** "all", or the one that is shown. */
  kind: string;
  source: string;
}

/** The materials that pass every part of the filter, in their order. */
export function filterAssets(items: readonly LocalAssetItem[], filter: AssetFilter): LocalAssetItem[] {
  const { kind, source } = filter;
  const query = filter.query.trim().toLowerCase();
  return items.filter(
    (item) =>
      (kind === 'all' || item.kind === kind) &&
      (source === 'all' || item.source === source) &&
      (!query || searchedText(item).includes(query)),
  );
}

const searchedText = ({ name, originalFileName, taskId, kind, source, tags }: LocalAssetItem): string =>
  [name, originalFileName, taskId, kind, source, ...tags].join(' ').toLowerCase();
