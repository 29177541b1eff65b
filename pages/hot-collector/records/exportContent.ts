import { firstOnListLabel, type HotProduct } from './HotProduct';

export type ExportFormat = 'csv' | 'json';

const HOT_PRODUCT_EXPORT_COLUMNS: [key: string, title: string, value: (product: HotProduct) => string][] = [
  ['id', 'ID', (product) => product.id],
  ['batch_id', '批次ID', (product) => product.batchId],
  ['rank', '排名', (product) => product.rank],
  ['title', '商品标题', (product) => product.title],
  ['product_url', '商品链接', (product) => product.productUrl],
  ['image_url', '商品图片', (product) => product.imageUrl],
  ['shop_name', '店铺名', (product) => product.shopName],
  ['price_range', '价格带', (product) => product.priceRange],
  ['gmv_range', '成交金额区间', (product) => product.gmvRange],
  ['sales_range', '销量区间', (product) => product.salesRange],
  ['conversion_rate', '转化率', (product) => product.conversionRate],
  ['category', '类目', (product) => product.category],
  ['rank_type', '榜单类型', (product) => product.rankType],
  ['first_on_list', '是否首次上榜', (product) => firstOnListLabel(product.firstOnList)],
  ['captured_at', '采集时间', (product) => product.capturedAt],
];

const hotProductExportRow = (product: HotProduct): Record<string, string> =>
  Object.fromEntries(HOT_PRODUCT_EXPORT_COLUMNS.map(([key, , value]) => [key, value(product)]));

/** The apostrophe keeps spreadsheets from running a captured text as a formula. */
const csvCell = (value: string): string =>
  `"${value
    .replace(/\r?\n/g, ' ')
    .replace(/^[=+\-@]/, "'$&")
    .replaceAll('"', '""')}"`;

/** Begins with a byte-order mark, without which spreadsheets garble Chinese text. */
export function hotProductsCsv(products: readonly HotProduct[]): string {
  const lines = [
    HOT_PRODUCT_EXPORT_COLUMNS.map(([, title]) => title),
    ...products.map((product) => Object.values(hotProductExportRow(product))),
  ];
  return `\uFEFF${lines.map((cells) => cells.map(csvCell).join(',')).join('\r\n')}`;
}

export const hotProductsJson = (products: readonly HotProduct[]): string =>
  JSON.stringify(
    products.map((product) => ({ ...hotProductExportRow(product), raw: product.raw })),
    null,
    2,
  );

export const exportFileName = (format: ExportFormat, time = new Date()): string =>
  `hot-products-${time.toISOString().replace(/\D/g, '').slice(0, 14)}.${format}`;
