import { findBatch, type HotProductStore } from './hotProductStore';
import type { LocalHotProduct, LocalHotProductBatch } from './LocalHotProduct';

const DAY_MS = 86_400_000;

/** In milliseconds, both inclusive; null is no bound. */
interface HotProductQueryWindow {
  start: number | null;
  end: number | null;
}

/** The filters of a query string. An empty text matches everything. */
export interface LocalQuery {
  window: HotProductQueryWindow;
  batchId: string;
  categories: string[];
  rankType: string;
  firstOnList: boolean | null;
  keyword: string;
  shopKeyword: string;
}

const firstParam = (params: URLSearchParams, ...names: string[]): string =>
  names.map((name) => params.get(name)?.trim()).find(Boolean) ?? '';

export function readLocalQuery(params: URLSearchParams): LocalQuery {
  const firstOnList = firstParam(params, 'first_on_list', 'first_listed').toLowerCase();
  return {
    window: localQueryWindow(params),
    batchId: firstParam(params, 'batch_id'),
    categories: localCategories(params),
    rankType: firstParam(params, 'rank_type'),
    firstOnList: firstOnList ? ['1', 'true', 'yes', '是'].includes(firstOnList) : null,
    keyword: firstParam(params, 'keyword', 'q'),
    shopKeyword: firstParam(params, 'shop_keyword', 'shop_name'),
  };
}

const localCategories = (params: URLSearchParams): string[] =>
  [...params.getAll('category'), ...firstParam(params, 'categories').split(',')]
    .map((category) => category.trim())
    .filter(Boolean);

function localQueryWindow(params: URLSearchParams): HotProductQueryWindow {
  const start = firstParam(params, 'start', 'start_date');
  const end = firstParam(params, 'end', 'end_date');
  if (start || end)
    return { start: localDateBoundary(start, '00:00:00'), end: localDateBoundary(end, '23:59:59') };
  const midnight = new Date().setHours(0, 0, 0, 0);
  const daysAgo = (first: number, last: number) => ({
    start: midnight - first * DAY_MS,
    end: midnight - (last - 1) * DAY_MS - 1,
  });
  const range = firstParam(params, 'time_range').toLowerCase();
  if (['today', '今日'].includes(range)) return daysAgo(0, 0);
  if (['yesterday', '昨日'].includes(range)) return daysAgo(1, 1);
  return daysAgo(['30d', 'last30d', '30days', '近30天'].includes(range) ? 29 : 6, 0);
}

/** A calendar date takes the given local time of day. */
const localDateBoundary = (text: string, timeOfDay: string): number | null =>
  Date.parse(text.length === 10 ? `${text}T${timeOfDay}` : text) || null;

/** An unreadable time passes. Neighbouring rows share their time, so the last answer is reused. */
function windowTest({ start, end }: HotProductQueryWindow): (time: string) => boolean {
  let last = { time: '', isInside: true };
  return (time) => {
    if (time !== last.time) {
      const instant = Date.parse(time);
      last = { time, isInside: !(instant < (start ?? -Infinity) || instant > (end ?? Infinity)) };
    }
    return last.isInside;
  };
}

const matchesRanking = (
  { rankType, categories }: LocalQuery,
  rowRankType: string,
  category: string,
): boolean =>
  (!rankType || rowRankType === rankType) &&
  (categories.length === 0 || categories.some((wanted) => String(category ?? '').includes(wanted)));

export function matchingBatches(store: Readonly<HotProductStore>, query: LocalQuery): LocalHotProductBatch[] {
  const isInWindow = windowTest(query.window);
  return store.batches.filter(
    (batch) => isInWindow(batch.created_at) && matchesRanking(query, batch.rank_type, batch.category),
  );
}

export function matchingProducts(store: Readonly<HotProductStore>, query: LocalQuery): LocalHotProduct[] {
  const { batchId, firstOnList, keyword, shopKeyword } = query;
  const batch = batchId ? findBatch(store, batchId) : null;
  if (batch === undefined) return [];
  const isInWindow = windowTest(query.window);
  return store.products.filter(
    (product) =>
      (!batch || product.batch_id === batch.batch_id) &&
      isInWindow(product.created_at || product.captured_at) &&
      matchesRanking(query, product.rank_type, product.category_path || product.category) &&
      (firstOnList === null || Boolean(product.first_on_list ?? product.first_listed) === firstOnList) &&
      (!keyword || `${product.title ?? ''} ${product.product_url ?? ''}`.includes(keyword)) &&
      (!shopKeyword || String(product.shop_name ?? '').includes(shopKeyword)),
  );
}
