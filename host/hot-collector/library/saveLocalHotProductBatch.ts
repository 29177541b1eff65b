import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { uniqueStamp } from '../../../contracts/values/stamps';
import type { HotCollectorSession } from '../collectorSession';
import {
  hotProductPayloadItems,
  localDedupeKey,
  localFieldString,
  localNumber,
  localString,
} from '../localFields';
import { productUrlOf, readCapturedRow, readFilterSnapshot, readRankingPage } from './capturedRows';
import { missingInCloud } from './cloudState';
import { changeHotProductStore, type HotProductStore, productsOfBatch } from './hotProductStore';
import { DEFAULT_PLATFORM, type LocalHotProduct, type LocalHotProductBatch } from './LocalHotProduct';

const WAITING_MESSAGE = '本地数据已保留，等待同步云端';

export interface HotProductSaveResult {
  batch: LocalHotProductBatch;
  inserted: number;
  duplicates: number;
  /** Rows without a product address. */
  skipped: number;
  /** The batch as it was before the save. */
  earlier: LocalHotProductBatch;
}

export const saveLocalHotProductBatch = (
  request: PlainRecord,
  session: HotCollectorSession,
): Promise<HotProductSaveResult> =>
  changeHotProductStore(session, (draft) => addHotProductBatch(draft, request));

/** Adds the rows to the batch that the request names, or to a new one. A batch holds each address once. */
export function addHotProductBatch(draft: HotProductStore, request: PlainRecord): HotProductSaveResult {
  const now = new Date().toISOString();
  const batch = openBatch(draft, request, now);
  const earlier = { ...batch };
  const { batch_id } = batch;
  const given = readRankingPage(request);
  const page = {
    rank_type: given.rank_type || batch.rank_type,
    category: given.category || batch.category,
    source_page: given.source_page || batch.source_page,
    page_url: given.page_url || batch.page_url,
  };
  const stored = productsOfBatch(draft, batch);
  const known = new Set(stored.map((product) => localDedupeKey(batch_id, product.product_url)));
  for (const key of batch.deleted_keys ?? []) known.add(key);
  const defaults = {
    ...page,
    batch_id,
    created_at: now,
    filter_snapshot: readFilterSnapshot(request.filter_snapshot),
  };
  const added: LocalHotProduct[] = [];
  let duplicates = 0;
  let skipped = 0;
  for (const row of hotProductPayloadItems(request)) {
    const product_url = productUrlOf(row);
    const key = localDedupeKey(batch_id, product_url);
    if (!product_url) skipped += 1;
    else if (known.has(key)) duplicates += 1;
    else {
      known.add(key);
      added.push(
        readCapturedRow(asPlainObject(row), { ...defaults, product_url, id: String(draft.nextProductId++) }),
      );
    }
  }
  const missing = missingInCloud(draft, batch).concat(added);
  draft.products = added.concat(draft.products);

  Object.assign(batch, {
    batch_time: localString(request.batch_time, 60) || batch.batch_time || now,
    platform: localString(request.platform, 40) || batch.platform || DEFAULT_PLATFORM,
    ...page,
    rank_type: page.rank_type || (added[0]?.rank_type ?? ''),
    category: page.category || (added[0]?.category_path ?? ''),
    item_count: stored.length + added.length,
    inserted_count: localNumber(batch.inserted_count) + added.length,
    duplicate_count: localNumber(batch.duplicate_count) + duplicates,
    skipped_count: localNumber(batch.skipped_count) + skipped,
    updated_at: now,
    cloud_sync_status: earlier.cloud_sync_status === 'success' && added.length === 0 ? 'success' : 'pending',
    cloud_message: (added.length === 0 && earlier.cloud_message) || WAITING_MESSAGE,
    cloud_missing_ids: missing.map(({ id }) => id),
  } satisfies Partial<LocalHotProductBatch>);
  return { batch, inserted: added.length, duplicates, skipped, earlier };
}

function openBatch(draft: HotProductStore, request: PlainRecord, now: string): LocalHotProductBatch {
  const key = localFieldString(request, ['client_batch_id', 'batch_id'], 120) || `batch_${uniqueStamp()}`;
  const existing = draft.batches.find((batch) => batch.client_batch_id === key || batch.batch_id === key);
  if (existing) return existing;
  const batch: LocalHotProductBatch = {
    id: String(draft.nextBatchId++),
    batch_id: `local_hpb_${uniqueStamp()}`,
    client_batch_id: key,
    batch_time: now,
    platform: DEFAULT_PLATFORM,
    ...readRankingPage(request),
    item_count: 0,
    inserted_count: 0,
    duplicate_count: 0,
    skipped_count: 0,
    created_at: now,
    updated_at: now,
    cloud_sync_status: 'pending',
    cloud_message: WAITING_MESSAGE,
    cloud_inserted_count: 0,
    cloud_duplicate_count: 0,
    cloud_skipped_count: 0,
    cloud_batch_ids: [],
  };
  draft.batches = [batch, ...draft.batches];
  return batch;
}
