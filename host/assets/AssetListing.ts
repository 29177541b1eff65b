/*
 * Answers filtered, paged requests from one fixed list of asset records. The constructor sorts a
 * copy once, and filtering keeps the order of what it is given, so pages need no sorting of their
 * own. `page` keeps the result for the last filter and cuts slices from it, while the text index
 * is built only when a search asks for it. Both are kept for the life of the object, so a changed
 * index needs a new listing.
 */
import type { LocalAssetFilter, LocalAssetRecord } from '../../contracts/bridge/assetChannels';
import { assetSearchText } from '../../contracts/values/assetSearchText';
import { isAccepted } from '../../contracts/values/isAccepted';
import { normalizeLocalAssetType } from './localAssetTypes';
import { TextIndex } from './TextIndex';

/** One version of the index in display order: favourites first, then the most recently changed. */
export class AssetListing {
  private readonly assets: LocalAssetRecord[];
  /** Built by the first search. */
  private searchIndex: TextIndex<LocalAssetRecord> | undefined;
  /** A list that is scrolled asks for each of its pages with the same filter. */
  private last = { filter: '', found: [] as LocalAssetRecord[] };

  constructor(index: readonly LocalAssetRecord[]) {
    // Copied first, because `sort` works in place and would reorder the caller's array. Swapping
    // `right` and `left` puts favourites and later dates in front.
    this.assets = [...index].sort(
      (left, right) =>
        Number(Boolean(right.favorite)) - Number(Boolean(left.favorite)) ||
        compare(changedAt(right), changedAt(left)),
    );
  }

  page(filter: LocalAssetFilter): { assets: LocalAssetRecord[]; total: number } {
    // Offset and limit are blanked, so requests for offset 0 and offset 50 of the same filter
    // share one key and one result.
    const key = JSON.stringify({ ...filter, offset: 0, limit: 0 });
    if (key !== this.last.filter) this.last = { filter: key, found: this.find(filter) };
    const { found } = this.last;
    const offset = countOr(filter.offset, 0);
    // `total` counts all matches, not the page. An offset past the end gives an empty page with
    // the same total.
    return { assets: found.slice(offset, offset + countOr(filter.limit, Infinity)), total: found.length };
  }

  private find(filter: LocalAssetFilter): LocalAssetRecord[] {
    // An empty array still makes a set, which matches nothing; only a value that is not an array
    // leaves the types or ids unrestricted.
    const types = Array.isArray(filter.types)
      ? new Set(filter.types.map((type) => normalizeLocalAssetType(type)))
      : null;
    const ids = Array.isArray(filter.ids) ? new Set(filter.ids) : null;
    const { favoriteOnly } = filter;
    // The choice `all` is turned into a falsy value, which the conditions below treat as no
    // restriction.
    const [kind, source] = [filter.kind, filter.source].map((choice) => (choice === 'all' ? '' : choice));
    const [query, search, named, accept] = [filter.query, filter.search, filter.named, filter.accept].map(
      (text) =>
        String(text ?? '')
          .trim()
          .toLowerCase(),
    );
    // The text search runs first, and the other conditions then narrow its result. Without any of
    // them the list is returned uncopied, which is harmless while `page` only slices it.
    const searched = search ? this.search(search) : this.assets;
    if (!(types || ids || favoriteOnly || kind || source || query || named || accept)) return searched;
    return searched.filter(
      (asset) =>
        (!ids || ids.has(asset.id)) &&
        (!types || types.has(asset.type)) &&
        (!kind || asset.kind === kind) &&
        (!source || asset.source === source) &&
        (!favoriteOnly || asset.favorite) &&
        (!query || queriedText(asset).includes(query)) &&
        (!named || namesOf(asset).includes(named)) &&
        (!accept ||
          isAccepted(
            { name: asset.originalFileName || asset.name || '', type: asset.mimeType ?? '' },
            accept,
          )),
    );
  }

  private search(text: string): LocalAssetRecord[] {
    this.searchIndex ??= new TextIndex(this.assets, (asset) =>
      assetSearchText(asset, asset.metadata?.taskId),
    );
    return this.searchIndex.find(text);
  }
}

/**
 * Negative numbers, fractions and numeric strings such as `'10'` all fall back to `otherwise`.
 */
const countOr = (value: unknown, otherwise: number): number =>
  Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : otherwise;

/**
 * Also covers type, kind and source, which `namesOf` leaves out: `query` can match an asset by its
 * kind, `named` cannot.
 */
const queriedText = ({ name, originalFileName, type, kind, source, tags }: LocalAssetRecord): string =>
  [name, originalFileName, type, kind, source, ...(tags ?? [])].join(' ').toLowerCase();

const namesOf = ({ name, originalFileName, tags }: LocalAssetRecord): string =>
  [name, originalFileName, ...(tags ?? [])].join(' ').toLowerCase();

const changedAt = ({ updatedAt, createdAt }: LocalAssetRecord): string => updatedAt || createdAt || '';

/**
 * Compares the dates as text, so they sort by time only if they share one format, such as ISO 8601
 * in UTC.
 */
const compare = (left: string, right: string): number => (left < right ? -1 : Number(left > right));
