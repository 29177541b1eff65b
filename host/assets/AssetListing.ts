import type { LocalAssetFilter, LocalAssetRecord } from '../../contracts/bridge/assetChannels';
import { assetSearchText } from '../../contracts/values/assetSearchText';
import { isAccepted } from '../../contracts/values/isAccepted';
import { normalizeLocalAssetType } from './localAssetTypes';

/** One version of the index in display order: favourites first, then the most recently changed. */
export class AssetListing {
  private readonly assets: LocalAssetRecord[];
  /** Parallel to `assets`; built by the first search. */
  private searchTexts: string[] | undefined;

  constructor(index: readonly LocalAssetRecord[]) {
    this.assets = [...index].sort(
      (left, right) =>
        Number(Boolean(right.favorite)) - Number(Boolean(left.favorite)) ||
        compare(changedAt(right), changedAt(left)),
    );
  }

  page(filter: LocalAssetFilter): { assets: LocalAssetRecord[]; total: number } {
    const found = this.find(filter);
    const offset = countOr(filter.offset, 0);
    return { assets: found.slice(offset, offset + countOr(filter.limit, Infinity)), total: found.length };
  }

  private find(filter: LocalAssetFilter): LocalAssetRecord[] {
    const types = Array.isArray(filter.types)
      ? new Set(filter.types.map((type) => normalizeLocalAssetType(type)))
      : null;
    const { favoriteOnly } = filter;
    const [kind, source] = [filter.kind, filter.source].map((choice) => (choice === 'all' ? '' : choice));
    const [query, search, accept] = [filter.query, filter.search, filter.accept].map((text) =>
      String(text ?? '')
        .trim()
        .toLowerCase(),
    );
    if (!(types || favoriteOnly || kind || source || query || search || accept)) return this.assets;
    if (search)
      this.searchTexts ??= this.assets.map((asset) => assetSearchText(asset, asset.metadata?.taskId));
    return this.assets.filter(
      (asset, place) =>
        (!search || this.searchTexts?.[place]?.includes(search)) &&
        (!types || types.has(asset.type)) &&
        (!kind || asset.kind === kind) &&
        (!source || asset.source === source) &&
        (!favoriteOnly || asset.favorite) &&
        (!query || queriedText(asset).includes(query)) &&
        (!accept ||
          isAccepted(
            { name: asset.originalFileName || asset.name || '', type: asset.mimeType ?? '' },
            accept,
          )),
    );
  }
}

const countOr = (value: unknown, otherwise: number): number =>
  Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : otherwise;

const queriedText = ({ name, originalFileName, type, kind, source, tags }: LocalAssetRecord): string =>
  [name, originalFileName, type, kind, source, ...(tags ?? [])].join(' ').toLowerCase();

const changedAt = ({ updatedAt, createdAt }: LocalAssetRecord): string => updatedAt || createdAt || '';

const compare = (left: string, right: string): number => (left < right ? -1 : Number(left > right));
