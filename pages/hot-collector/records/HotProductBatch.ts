import { collectorPayload } from '../../../contracts/hot-collector/collectorPayload';
import { HOT_PRODUCT_FIELD_NAMES as names } from '../../../contracts/hot-collector/fieldNames';
import { aliasReader } from './aliasReader';

export type HotProductBatch = ReturnType<typeof parseHotProductBatch>;

export function parseHotProductBatch(value: unknown, index: number) {
  const aliasField = aliasReader(collectorPayload(value));
  const id = aliasField(['id', 'batch_id']) || `batch-${index + 1}`;
  return {
    /** In the local library. */
    id,
    /** On the service. */
    clientBatchId: aliasField(names.clientBatchId) || id,
    capturedAt: aliasField(['captured_at', 'created_at', 'batch_time']),
    platform: aliasField(names.platform) || '抖店',
    rankType: aliasField(names.rankType),
    category: aliasField(names.category),
    productCount: aliasField(['product_count', 'total', 'count', '商品数量']),
    insertedCount: aliasField(['inserted_count', 'created_count', '入库数量']),
    duplicateCount: aliasField(['duplicate_count', '重复数量']),
    skippedCount: aliasField(['skipped_count', '跳过数量']),
    cloudSyncStatus: aliasField(['cloud_sync_status', 'sync_status']) || 'pending',
    cloudMessage: aliasField(['cloud_message', 'sync_message']),
    cloudInsertedCount: aliasField(['cloud_inserted_count']),
    cloudDuplicateCount: aliasField(['cloud_duplicate_count']),
    cloudSkippedCount: aliasField(['cloud_skipped_count']),
  };
}
