import { noteRowsInCloud } from '../library/cloudState';
import type { HotProductStore } from '../library/hotProductStore';
import type { LocalHotProductBatch } from '../library/LocalHotProduct';
import { localString } from '../localFields';
import { RETRY_HINT } from './pushBatch';
import { cloudCountsOf, type HotProductCloudSyncResult, syncStatusOf } from './syncResults';

/** The rows that a push sent or a pull returned. */
interface Transfer {
  batchId: string;
  rows: readonly unknown[];
  /** Absent when no save came before the transfer. */
  earlier?: LocalHotProductBatch;
}

/** Null when the batch was deleted meanwhile. */
const batchIn = (draft: HotProductStore, batchId: string) =>
  draft.batches.find((batch) => batch.batch_id === batchId) ?? null;

/** Records the outcome of a transfer. */
export function markHotProductBatchCloudSyncResult(
  draft: HotProductStore,
  transfer: Transfer,
  result: HotProductCloudSyncResult,
): LocalHotProductBatch | null {
  const batch = batchIn(draft, transfer.batchId);
  if (!batch) return null;
  const status = syncStatusOf(result);
  batch.updated_at = new Date().toISOString();
  if (status === 'success' && !noteRowsInCloud(draft, batch, transfer.rows)) {
    const { earlier } = transfer;
    // The save before the transfer reset a failed batch to "pending".
    if (earlier?.cloud_sync_status === 'failed' && batch.cloud_sync_status === 'pending') {
      batch.cloud_sync_status = earlier.cloud_sync_status;
      batch.cloud_message = earlier.cloud_message;
    }
    return batch;
  }
  if (status === 'success') batch.cloud_synced_at = batch.updated_at;
  return Object.assign(batch, {
    cloud_sync_status: status,
    cloud_message: localString(result.message, 300) || (status === 'success' ? '云端同步成功' : RETRY_HINT),
    ...cloudCountsOf(result),
    cloud_batch_ids: (result.cloud_batch_ids ?? []).map((id) => localString(id, 120)).filter(Boolean),
  });
}

/** Records a failed push after a capture, and keeps the counts of earlier pushes. */
export function markHotProductBatchCloudSyncFailed(
  draft: HotProductStore,
  batchId: string,
  failure: HotProductCloudSyncResult,
): LocalHotProductBatch | null {
  const batch = batchIn(draft, batchId);
  const message = localString(failure.message, 500);
  return (
    batch &&
    Object.assign(batch, {
      cloud_sync_status: syncStatusOf(failure),
      cloud_message: message.includes('本地数据已保留') ? message : `${message}，${RETRY_HINT}`,
      updated_at: new Date().toISOString(),
    })
  );
}
