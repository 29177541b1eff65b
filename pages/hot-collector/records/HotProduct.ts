import { collectorPayload } from '../../../contracts/hot-collector/collectorPayload';
import {
  FIRST_ON_LIST_WORDS,
  HOT_PRODUCT_FIELD_NAMES as names,
} from '../../../contracts/hot-collector/fieldNames';
import { aliasReader } from './aliasReader';
import { firstNumberText, normalizeNumberRange } from './numberRanges';

export type HotProduct = ReturnType<typeof parseHotProduct>;

export function parseHotProduct(value: unknown, index: number) {
  const raw = collectorPayload(value);
  const aliasField = aliasReader(raw);
  return {
    id: aliasField(['id', 'product_id']) || `product-${index + 1}`,
    batchId: aliasField(['batch_id', '批次']),
    imageUrl: aliasField(names.imageUrl),
    rank: firstNumberText(aliasField(names.rank)),
    title: aliasField(names.title),
    productUrl: aliasField(names.productUrl),
    shopName: aliasField(names.shopName),
    priceRange: normalizeNumberRange(aliasField(names.priceRange)),
    gmvRange: normalizeNumberRange(aliasField(names.gmvRange)),
    salesRange: normalizeNumberRange(aliasField(names.salesRange)),
    conversionRate: aliasField(names.conversionRate),
    category: aliasField(names.category),
    rankType: aliasField(names.rankType),
    firstOnList: parseFirstOnList(aliasField(names.firstOnList).toLowerCase()),
    capturedAt: aliasField(names.capturedAt),
    raw,
  };
}

/** Null when it is not stated. */
function parseFirstOnList(word: string): boolean | null {
  if (FIRST_ON_LIST_WORDS.includes(word)) return true;
  return ['0', 'false', 'no', 'n', '否', '-', '非首次'].includes(word) ? false : null;
}

export function firstOnListLabel(flag: boolean | null): string {
  if (flag === null) return '-';
  return flag ? '首次上榜' : '非首次';
}
