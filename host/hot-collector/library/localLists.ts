import { localNumber } from '../localFields';
import type { HotProductStore } from './hotProductStore';
import type { LocalHotProduct, LocalHotProductBatch } from './LocalHotProduct';
import { matchingBatches, matchingProducts, readLocalQuery } from './localQuery';

interface HotProductListReply<Item> {
  total: number;
  items: Item[];
  page: number;
  limit: number;
  filters: Record<string, never>;
}

export const listLocalHotProductBatches = (
  store: Readonly<HotProductStore>,
  params: URLSearchParams,
): HotProductListReply<LocalHotProductBatch> =>
  localPagination(matchingBatches(store, readLocalQuery(params)), params);

const KEPT_MATCH_LISTS = 8;
/** The page reads every page of a query, so recent matches are cached for each version of the library. */
const recentMatches = new WeakMap<object, Map<string, LocalHotProduct[]>>();

export function listLocalHotProducts(
  store: Readonly<HotProductStore>,
  params: URLSearchParams,
): HotProductListReply<LocalHotProduct> & { next_id: number } {
  const query = readLocalQuery(params);
  const key = JSON.stringify(query);
  const recent = recentMatches.get(store) ?? new Map<string, LocalHotProduct[]>();
  const matches = recent.get(key) ?? matchingProducts(store, query);
  recent.delete(key);
  recentMatches.set(store, new Map([...recent, [key, matches] as const].slice(-KEPT_MATCH_LISTS)));
  return { ...localPagination(matches, params), next_id: store.nextProductId };
}

function localPagination<Item>(matches: Item[], params: URLSearchParams): HotProductListReply<Item> {
  const limit = Math.min(200, Math.max(1, localNumber(params.get('limit') || 50, 50)));
  const page = Math.max(1, localNumber(params.get('page')));
  return {
    total: matches.length,
    items: matches.slice((page - 1) * limit, page * limit),
    page,
    limit,
    filters: {},
  };
}
