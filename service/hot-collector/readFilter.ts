import type { Product } from './HotProducts';

/** An absent test passes everything. */
export interface HotProductFilter {
  batch?(batch: { id: string; client_batch_id: string; created_at: string }): boolean;
  product?(product: Product): boolean;
}

const DAY_MS = 86_400_000;
/** The first and last day of each range, counted back from today. */
const ranges: Record<string, [number, number]> = {
  today: [0, 0],
  yesterday: [1, 1],
  '7d': [6, 0],
  '30d': [29, 0],
};

/** Days are those of this computer's time zone. A batch belongs to the day on which it arrived. */
export function readFilter(query: URLSearchParams, now: number): HotProductFilter {
  const param = (name: string) => query.get(name)?.trim() ?? '';
  const midnight = new Date(now).setHours(0, 0, 0, 0);
  const [firstDay, lastDay] = ranges[param('time_range')] ?? [Infinity, -Infinity];
  const start = Date.parse(`${param('start_date')}T00:00:00`) || midnight - firstDay * DAY_MS;
  const end = (Date.parse(`${param('end_date')}T00:00:00`) || midnight - lastDay * DAY_MS) + DAY_MS;
  const categories = query.getAll('category');
  const allows = (name: string, ...values: string[]) => ['', ...values].includes(param(name));
  return {
    batch({ id, client_batch_id, created_at }) {
      const time = Date.parse(created_at);
      return allows('batch_id', id, client_batch_id) && time >= start && time < end;
    },
    product: (product) =>
      allows('rank_type', product.rank_type) &&
      allows('first_on_list', String(product.first_on_list)) &&
      (categories.length === 0 || categories.some((category) => product.category.includes(category))) &&
      `${product.title} ${product.product_url}`.includes(param('keyword')) &&
      product.shop_name.includes(param('shop_keyword')),
  };
}
