/*
 * Sends a stored batch to the service once more. The library is read, the batch is found by id and
 * its rows become the payload for trySyncHotProductBatchToCloud. The outcome, good or bad, is
 * written to the batch and returned to the caller. A missing batch, an empty one or a missing
 * login comes back as a failedSync result without a request.
 */
import {
  assertHotCollectorSessionCurrent,
  type HotCollectorSession,
  NOT_LOGGED_IN_MESSAGE,
} from '../collectorSession';
import {
  changeHotProductStore,
  findBatch,
  productsOfBatch,
  readHotProductStore,
} from '../library/hotProductStore';
import type { LocalHotProduct, LocalHotProductBatch } from '../library/LocalHotProduct';
import { markHotProductBatchCloudSyncResult } from './markBatch';
import { trySyncHotProductBatchToCloud } from './pushBatch';
import { failedSync, type HotProductCloudSyncResult } from './syncResults';

/** Pushes all stored rows of a batch again and records the outcome. */
export async function retryLocalHotProductCloudSync(
  id: string,
  session: HotCollectorSession,
): Promise<HotProductCloudSyncResult> {
  const store = await readHotProductStore(session.host);
  assertHotCollectorSessionCurrent(session);
  const batch = findBatch(store, id);
  // Nothing is recorded for an unknown id, as there is no batch to mark.
  if (!batch) return failedSync('batch_not_found', '采集批次不存在', 'failed');
  const rows = productsOfBatch(store, batch);
  const result = await push(batch, rows, session);
  const { batch_id, client_batch_id } = batch;
  // Names the batch by its id, since `batch` was read before the push, and passes the rows that
  // were sent.
  await changeHotProductStore(session, (draft) =>
    markHotProductBatchCloudSyncResult(draft, { batchId: batch_id, rows }, result),
  );
  // The ids come last, so they replace a batch_id that the push result may carry.
  return { ...result, batch_id, client_batch_id };
}

function push(batch: LocalHotProductBatch, rows: LocalHotProduct[], session: HotCollectorSession) {
  // Comes before the login check: an empty batch is 'failed' even without a login, while a batch
  // with rows and no token is 'pending'.
  if (rows.length === 0)
    return failedSync('no_local_products', '该批次没有可同步的商品，本地数据已保留', 'failed');
  if (!session.token) return failedSync('not_logged_in', NOT_LOGGED_IN_MESSAGE, 'pending');
  return trySyncHotProductBatchToCloud(localHotProductBatchCloudPayload(batch, rows), session, batch);
}

const localHotProductBatchCloudPayload = (batch: LocalHotProductBatch, products: LocalHotProduct[]) => ({
  batch_time: batch.batch_time || batch.created_at,
  platform: batch.platform,
  rank_type: batch.rank_type,
  category: batch.category,
  source_page: batch.source_page,
  page_url: batch.page_url,
  products: products.map((product) => ({
    image_url: product.image_url,
    rank: product.rank,
    title: product.title,
    product_url: product.product_url,
    shop_name: product.shop_name,
    price_range: product.price_range,
    gmv_range: product.gmv_range,
    sales_range: product.sales_range,
    conversion_rate: product.conversion_rate,
    category: product.category || product.category_path,
    category_path: product.category_path || product.category,
    rank_type: product.rank_type,
    first_on_list: product.first_on_list ?? product.first_listed,
    captured_at: product.captured_at,
    page_url: product.page_url,
    source_page: product.source_page,
    filter_snapshot: product.filter_snapshot,
  })),
});
