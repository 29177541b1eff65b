import { collectorPayload } from '../../../contracts/hot-collector/collectorPayload';
import { HOT_PRODUCT_FIELD_NAMES as names } from '../../../contracts/hot-collector/fieldNames';
import type { HotProductFilter } from '../../../contracts/hot-collector/HotProductFilter';
import { asArray, asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { uniqueStamp } from '../../../contracts/values/stamps';
import { PAGE_URL_NAMES } from '../library/capturedRows';
import { DEFAULT_PLATFORM } from '../library/LocalHotProduct';
import {
  localBool,
  localFieldString,
  localNumber,
  localSafeUrl,
  localString,
  localValue,
} from '../localFields';

/** The filters of a pull request, which stand in its `query` or at its top level. */
export function readPullFilter(request: unknown): HotProductFilter {
  const outer = asPlainObject(request);
  const query = Object.keys(asPlainObject(outer.query)).length > 0 ? asPlainObject(outer.query) : outer;
  const text = (limit: number, ...keys: string[]) => localFieldString(query, keys, limit);
  return {
    timeRange: text(40, 'time_range', 'timeRange'),
    startDate: text(40, 'start_date', 'startDate'),
    endDate: text(40, 'end_date', 'endDate'),
    categories: [...asArray(query.categories), query.category].map((category) => localString(category, 120)),
    rankType: text(80, 'rank_type', 'rankType'),
    firstOnList: text(20, 'first_on_list', 'firstOnList'),
    keyword: text(120, 'keyword', 'q'),
    shopKeyword: text(120, 'shop_keyword', 'shopKeyword'),
    sortBy: text(80, 'sort_by', 'sortBy', 'sort'),
    sortOrder: text(20, 'sort_order', 'sortOrder', 'order'),
  };
}

/** Unlike in a capture, a later name is tried when the first holds no address. */
const cloudHotProductUrl = (fields: PlainRecord, keys: readonly string[]): string =>
  keys.map((key) => localSafeUrl(fields[key])).find(Boolean) ?? '';

/** A batch of the service as a save request without rows, and the id under which its products are listed. */
export function readCloudBatch(value: unknown) {
  const fields = collectorPayload(value);
  const text = (keys: readonly string[], limit: number) => localFieldString(fields, keys, limit);
  // The client's id comes first, so that a batch pushed from here returns to its local batch.
  const stableId = text(names.clientBatchId, 120) || `cloud_hpb_${uniqueStamp()}`;
  return {
    queryId: text(['id', 'batch_id', 'batchId', 'client_batch_id', 'clientBatchId'], 120) || stableId,
    client_batch_id: stableId,
    batch_time: text(['batch_time', 'batchTime', ...names.capturedAt], 60) || new Date().toISOString(),
    platform: text(names.platform, 40) || DEFAULT_PLATFORM,
    rank_type: text(names.rankType, 80),
    category: text(names.category, 300),
    source_page: text(['source_page', 'sourcePage'], 120),
    page_url: cloudHotProductUrl(fields, PAGE_URL_NAMES),
    // Infinite when the service doesn't say.
    product_count: localNumber(localValue(fields, ['product_count', 'productCount'])) || Infinity,
  };
}

/** A product of the service as a captured row. The save limits its texts and fills in the batch's values. */
export function cloudHotProductItemToLocal(value: unknown, batchTime: string): PlainRecord {
  const fields = collectorPayload(value);
  return {
    image_url: cloudHotProductUrl(fields, names.imageUrl),
    rank: localValue(fields, names.rank),
    title: localValue(fields, names.title),
    product_url: cloudHotProductUrl(fields, names.productUrl),
    shop_name: localValue(fields, names.shopName),
    price_range: localValue(fields, names.priceRange),
    gmv_range: localValue(fields, names.gmvRange),
    sales_range: localValue(fields, names.salesRange),
    conversion_rate: localValue(fields, names.conversionRate),
    category: localValue(fields, names.category),
    rank_type: localValue(fields, names.rankType),
    first_on_list: localBool(localValue(fields, names.firstOnList)),
    captured_at: localFieldString(fields, names.capturedAt, 60) || batchTime,
  };
}
