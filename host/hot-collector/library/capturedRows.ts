/*
 * Converts loosely named and typed capture data into the library's product rows. `readRankingPage`
 * and `readFilterSnapshot` prepare what a whole request says, and `readCapturedRow` lets a row's
 * own values override it. The product address is read separately by `productUrlOf`, since it also
 * identifies a row within its batch. The caller passes it in with the ids and the storage time.
 */
import { HOT_PRODUCT_FIELD_NAMES as names } from '../../../contracts/hot-collector/fieldNames';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import {
  localBool,
  localFieldString,
  localSafeUrl,
  localString,
  localValue,
  sanitizeLocalPayload,
} from '../localFields';
import { DEFAULT_SOURCE_PAGE, type LocalHotProduct } from './LocalHotProduct';

export const PAGE_URL_NAMES = ['page_url', 'pageUrl', 'source_url', 'sourceUrl'];

/** What a batch request says about its ranking page; rows that say nothing themselves inherit it. */
export function readRankingPage(request: PlainRecord) {
  // The length limits equal those in `readCapturedRow`, so an inherited value obeys the same bound
  // as one from the row.
  return {
    rank_type: localString(request.rank_type, 80),
    category: localFieldString(request, ['category', 'category_path'], 300),
    source_page: localString(request.source_page || DEFAULT_SOURCE_PAGE, 120),
    page_url: localSafeUrl(request.page_url),
  };
}

/**
 * Sanitizing reaches nested objects: `{ page: { ' Cookie ': 'x', sort: 'gmv' } }` is stored as `{
 * page: { sort: 'gmv' } }`.
 */
export const readFilterSnapshot = (snapshot: unknown): PlainRecord =>
  asPlainObject(sanitizeLocalPayload(snapshot));

/** Empty when the row has no usable address. */
export const productUrlOf = (row: unknown): string =>
  localSafeUrl(localValue(asPlainObject(row), names.productUrl));

/**
 * The page's values serve as fallbacks, whereas the ids, the address and the storage time are
 * taken over without looking at the row.
 */
type RowDefaults = ReturnType<typeof readRankingPage> &
  Pick<LocalHotProduct, 'id' | 'batch_id' | 'product_url' | 'created_at' | 'filter_snapshot'>;

export function readCapturedRow(row: PlainRecord, defaults: RowDefaults): LocalHotProduct {
  const text = (keys: readonly string[], limit: number) => localFieldString(row, keys, limit);
  // In a capture, the full path and `first_listed` take precedence over their other names.
  const category = text(['category_path', 'categoryPath', ...names.category], 300) || defaults.category;
  const isFirst = localBool(localValue(row, ['first_listed', 'firstListed', ...names.firstOnList]));
  // Empty texts fall through to the defaults, and a row without a title shows its address. A
  // numeric rank of 0 survives as the text `0`. A row's own filter snapshot replaces the default
  // as a whole, without merging. The default is stored unchanged, so it must already be sanitized.
  return {
    id: defaults.id,
    batch_id: defaults.batch_id,
    rank: text(names.rank, 40),
    title: text(names.title, 300) || defaults.product_url,
    product_url: defaults.product_url,
    rank_type: text(names.rankType, 80) || defaults.rank_type,
    category,
    category_path: category,
    brand_type: text(['brand_type', 'brandType', '品牌类型'], 80),
    first_on_list: isFirst,
    first_listed: isFirst,
    image_url: localSafeUrl(localValue(row, names.imageUrl)),
    price_range: text(names.priceRange, 120),
    shop_name: text(names.shopName, 200),
    gmv_range: text(names.gmvRange, 120),
    sales_range: text(names.salesRange, 120),
    conversion_rate: text(names.conversionRate, 80),
    extra_metric: text(['extra_metric', 'extraMetric', '附加指标'], 200),
    page_url: localSafeUrl(localValue(row, [...PAGE_URL_NAMES, '页面链接'])) || defaults.page_url,
    source_page: text(['source_page', 'sourcePage', '来源页面'], 120) || defaults.source_page,
    captured_at: text(names.capturedAt, 60) || defaults.created_at,
    created_at: defaults.created_at,
    filter_snapshot: row.filter_snapshot ? readFilterSnapshot(row.filter_snapshot) : defaults.filter_snapshot,
  };
}
