import { localDedupeKey } from '../localFields';
import { productUrlOf } from './capturedRows';
import { type HotProductStore, productsOfBatch } from './hotProductStore';
import type { LocalHotProduct, LocalHotProductBatch } from './LocalHotProduct';

/**
 * The stored products that the service isn't known to have. A batch is in the cloud state `success` exactly when
 * there are none.
 */
export function missingInCloud(
  draft: Readonly<HotProductStore>,
  batch: Readonly<LocalHotProductBatch>,
): LocalHotProduct[] {
  const { cloud_missing_ids, cloud_sync_status } = batch;
  const products = productsOfBatch(draft, batch);
  // Without the list, only the status tells whether anything is missing.
  if (!cloud_missing_ids) return cloud_sync_status === 'success' ? [] : products;
  const ids = new Set(cloud_missing_ids);
  return products.filter(({ id }) => ids.has(id));
}

/** Notes that the service has these rows, and resolves whether it now has the whole batch. */
export function noteRowsInCloud(
  draft: Readonly<HotProductStore>,
  batch: LocalHotProductBatch,
  rows: readonly unknown[],
): boolean {
  const keyOf = (row: unknown) => localDedupeKey(batch.batch_id, productUrlOf(row));
  const accepted = new Set(rows.map(keyOf));
  const missing = missingInCloud(draft, batch).filter((product) => !accepted.has(keyOf(product)));
  batch.cloud_missing_ids = missing.map(({ id }) => id);
  return missing.length === 0;
}
