import { collectorPayload } from '../../../contracts/hot-collector/collectorPayload';
import type { PlainRecord } from '../../../contracts/values/records';
import { maskedMessage } from '../../cloud/maskedMessage';
import { maskText } from '../../cloud/maskText';
import type { HotCollectorSession } from '../collectorSession';
import { productUrlOf, readRankingPage } from '../library/capturedRows';
import { DEFAULT_PLATFORM, type LocalHotProductBatch } from '../library/LocalHotProduct';
import { saveLocalHotProductBatch } from '../library/saveLocalHotProductBatch';
import {
  hotProductPayloadItems,
  localNumber,
  localString,
  localValue,
  sanitizeLocalPayload,
} from '../localFields';
import { bridgeString, CloudRefusal, requestCloudJson } from './requestCloudJson';
import {
  asCloudCounts,
  type ChunkResult,
  chunkReport,
  failedSync,
  type HotProductCloudSyncResult,
  hotCollectorCloudChunkSize,
  noRows,
  type RowCounts,
  withBridgeLocalFields,
} from './syncResults';

export const RETRY_HINT = '本地数据已保留，可手动重试云端同步';

const linkedRows = (source: PlainRecord): unknown[] => hotProductPayloadItems(source).filter(productUrlOf);

/**
 * Sends the rows that have a product address, chunk by chunk, and throws at the first failure. Accepted chunks stay
 * on the service, which counts them as duplicates in a retry. Without `stored` the rows are saved locally first.
 */
export async function syncHotProductBatchToCloud(
  source: PlainRecord,
  session: HotCollectorSession,
  stored?: LocalHotProductBatch,
): Promise<HotProductCloudSyncResult> {
  const rows = linkedRows(source);
  const unlinked = hotProductPayloadItems(source).length - rows.length;
  if (rows.length === 0) {
    return withBridgeLocalFields({
      ok: false,
      detail: 'no_linked_products',
      message: '没有包含商品链接的数据，不会同步到云端',
      ...noRows,
      skipped_count: unlinked,
      item_count: 0,
      cloud_batch_ids: [],
    });
  }
  const batch = stored ?? (await saveLocalHotProductBatch({ ...source, products: rows }, session)).batch;
  const results: ChunkResult[] = [];
  const count = Math.ceil(rows.length / hotCollectorCloudChunkSize);
  for (let index = 1; index <= count; index += 1) {
    const chunk = rows.slice((index - 1) * hotCollectorCloudChunkSize, index * hotCollectorCloudChunkSize);
    const body = buildCloudHotProductPayload(source, batch, chunk, { index, count });
    const reply = await requestCloudJson(session, '/client/hot-products/batches', body);
    const cloud_batch_id = bridgeString(reply, ['batch_id', 'id', 'client_batch_id']);
    results.push({
      index,
      item_count: chunk.length,
      status: 'success',
      cloud_batch_id,
      ...readRowCounts(reply),
    });
  }

  const sum = (name: keyof RowCounts) => results.reduce((total, result) => total + result[name], 0);
  const counts = {
    inserted_count: sum('inserted_count'),
    duplicate_count: sum('duplicate_count'),
    skipped_count: sum('skipped_count') + unlinked,
  };
  const cloudBatchIds = [...new Set(results.map((result) => result.cloud_batch_id).filter(Boolean))];
  return withBridgeLocalFields({
    ok: true,
    sync_mode: 'cloud',
    cloud_sync_status: 'success',
    local_batch_id: batch.batch_id,
    batch_id: cloudBatchIds[0] ?? batch.batch_id,
    cloud_batch_ids: cloudBatchIds,
    chunks: chunkReport(results),
    chunk_count: count,
    ...asCloudCounts(counts),
    ...counts,
    item_count: rows.length,
  } as const);
}

/** The same for a stored batch, with a failure as a result. */
export async function trySyncHotProductBatchToCloud(
  source: PlainRecord,
  session: HotCollectorSession,
  stored: LocalHotProductBatch,
): Promise<HotProductCloudSyncResult> {
  try {
    return await syncHotProductBatchToCloud(source, session, stored);
  } catch (error) {
    return {
      ...failedSync('cloud_sync_failed', `${cloudSyncFailureMessage(error)}，${RETRY_HINT}`, 'failed'),
      sync_mode: 'cloud',
      chunk_count: 0,
      ...noRows,
      item_count: linkedRows(source).length,
      cloud_batch_ids: [],
    };
  }
}

export const cloudSyncFailureMessage = (error: unknown): string =>
  `云端同步失败：${error instanceof CloudRefusal ? maskText(error.describe('云端接口')) : maskedMessage(error, '未知错误')}`;

function buildCloudHotProductPayload(
  source: PlainRecord,
  batch: LocalHotProductBatch,
  rows: unknown[],
  chunk: { index: number; count: number },
) {
  const id = batch.client_batch_id || batch.batch_id;
  const page = readRankingPage(source);
  return {
    batch_id: id,
    client_batch_id: id,
    batch_time: localString(source.batch_time, 60) || new Date().toISOString(),
    platform: localString(source.platform, 40) || DEFAULT_PLATFORM,
    rank_type: page.rank_type,
    category: page.category,
    product_count: rows.length,
    chunk_index: chunk.index,
    chunk_count: chunk.count,
    inserted_count: localNumber(source.inserted_count),
    duplicate_count: localNumber(source.duplicate_count),
    skipped_count: localNumber(source.skipped_count),
    source_page: page.source_page,
    page_url: page.page_url,
    filter_snapshot: sanitizeLocalPayload(source.filter_snapshot ?? {}),
    products: rows,
    items: rows,
  };
}

function readRowCounts(reply: unknown): RowCounts {
  const count = (...keys: string[]) => localNumber(localValue(collectorPayload(reply), keys));
  return {
    inserted_count: count('inserted_count', 'inserted', 'created_count', 'cloud_inserted_count'),
    duplicate_count: count('duplicate_count', 'duplicates', 'cloud_duplicate_count'),
    skipped_count: count('skipped_count', 'skipped', 'cloud_skipped_count'),
  };
}
