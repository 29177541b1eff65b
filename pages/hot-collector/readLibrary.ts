import type { HotProductFilter } from '../../contracts/hot-collector/HotProductFilter';
import type { HotCollectorClient } from './HotCollectorClient';
import type { HotProduct } from './records/HotProduct';
import { sortHotProducts } from './records/sortHotProducts';

export const COLLECTOR_PAGE_SIZE = 50;
export const COLLECTOR_MAX_SORTED_ROWS = 2000;
const COLLECTOR_READ_PAGE_SIZE = 100;
const MAX_FACET_VALUES = 80;

export const pageCountOf = (total: number): number => Math.max(1, Math.ceil(total / COLLECTOR_PAGE_SIZE));

const readPage = (client: HotCollectorClient, query: HotProductFilter, page: number) =>
  client.listProducts({ ...query, page, limit: COLLECTOR_READ_PAGE_SIZE });

/**
 * One page of the first 2,000 matches, sorted. A later page holds the library's next rows, sorted among themselves.
 * A page past the end gives the last one.
 */
export async function readSortedPage(
  client: HotCollectorClient,
  query: HotProductFilter,
  wantedPage: number,
) {
  const { items, total } = await readPage(client, query, 1);
  const page = Math.min(wantedPage, pageCountOf(total));
  const start = (page - 1) * COLLECTOR_PAGE_SIZE;
  const sorted = (rows: HotProduct[]) => sortHotProducts(rows, query.sortBy, query.sortOrder);
  if (start >= COLLECTOR_MAX_SORTED_ROWS) {
    const later = await client.listProducts({ ...query, page, limit: COLLECTOR_PAGE_SIZE });
    return { products: sorted(later.items), total, page };
  }
  const reads = Math.ceil(Math.min(total, COLLECTOR_MAX_SORTED_ROWS) / COLLECTOR_READ_PAGE_SIZE);
  const rest = await Promise.all(
    Array.from({ length: reads - 1 }, (_, index) => readPage(client, query, index + 2)),
  );
  const rows = items.concat(...rest.map((reply) => reply.items));
  return { products: sorted(rows).slice(start, start + COLLECTOR_PAGE_SIZE), total, page };
}

/** Every matching row, one read after another. */
async function* allPages(client: HotCollectorClient, query: HotProductFilter) {
  for (let page = 1, isLast = false; !isLast; page += 1) {
    const reply = await readPage(client, query, page);
    isLast = page * COLLECTOR_READ_PAGE_SIZE >= reply.total;
    yield reply;
  }
}

/**
 * A capture during the reads shifts rows onto the next page; each is kept once. A deletion shifts them onto pages that
 * were read already, so the reads begin again.
 */
export async function readAllSorted(
  client: HotCollectorClient,
  query: HotProductFilter,
): Promise<HotProduct[]> {
  const rows = new Map<string, HotProduct>();
  let before = 0;
  for await (const { items, total } of allPages(client, query)) {
    if (total < before) return readAllSorted(client, query);
    before = total;
    for (const product of items) rows.set(product.id, product);
  }
  return sortHotProducts([...rows.values()], query.sortBy, query.sortOrder);
}

/** The choice lists offer whatever the other filters allow. */
export function facetFilter(query: HotProductFilter): HotProductFilter {
  const { timeRange, startDate, endDate, firstOnList, keyword, shopKeyword } = query;
  return { timeRange, startDate, endDate, firstOnList, keyword, shopKeyword };
}

export interface Facets {
  categories: string[];
  rankTypes: string[];
}

/** The distinct categories and rankings of the matching batches and products; null once `isWanted` turns false. */
export async function readFacets(
  client: HotCollectorClient,
  filter: HotProductFilter,
  isWanted: () => boolean,
): Promise<Facets | null> {
  const categories = new Set<string>();
  const rankTypes = new Set<string>();
  const collect = (records: { category: string; rankType: string }[]) => {
    for (const { category, rankType } of records) {
      categories.add(category);
      rankTypes.add(rankType);
    }
  };
  collect((await client.listBatches({ ...filter, limit: COLLECTOR_READ_PAGE_SIZE })).items);
  for await (const { items } of allPages(client, filter)) {
    if (!isWanted()) return null;
    collect(items);
  }
  return { categories: facetValues(categories), rankTypes: facetValues(rankTypes) };
}

const facetValues = (values: Set<string>): string[] => [...values].filter(Boolean).slice(0, MAX_FACET_VALUES);
