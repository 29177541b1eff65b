import { parseCollectorTime } from './collectorTime';
import type { HotProduct } from './HotProduct';
import { firstNumberValue } from './numberRanges';

const sortValues: Record<string, (product: HotProduct) => string> = {
  rank: (product) => product.rank,
  title: (product) => product.title,
  shop_name: (product) => product.shopName,
  price_range: (product) => product.priceRange,
  gmv_range: (product) => product.gmvRange,
  sales_range: (product) => product.salesRange,
  conversion_rate: (product) => product.conversionRate,
  category: (product) => product.category,
  rank_type: (product) => product.rankType,
  first_on_list: ({ firstOnList }) => (firstOnList === null ? '' : String(Number(firstOnList))),
  captured_at: (product) => product.capturedAt,
};

const hotProductSortValue = (product: HotProduct, key: string): string =>
  sortValues[key]?.(product) ?? String(product.raw[key] ?? '');

const collator = new Intl.Collator('zh-Hans-CN', { numeric: true, sensitivity: 'base' });

/** A stable sort by time, then by the first number in the value, then by collation. */
export function sortHotProducts(products: readonly HotProduct[], key = '', order = 'desc'): HotProduct[] {
  const direction = order === 'asc' ? 1 : -1;
  return (
    products
      .map((product) => {
        const text = hotProductSortValue(product, key);
        const time = key === 'captured_at' ? parseCollectorTime(text) : Number.NaN;
        return { product, text, time, number: firstNumberValue(text) };
      })
      // A difference with NaN is falsy, so the next criterion decides.
      .sort(
        (a, b) => direction * (a.time - b.time || a.number - b.number || collator.compare(a.text, b.text)),
      )
      .map(({ product }) => product)
  );
}
