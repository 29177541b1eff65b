/*
 * Builds the result objects that pushes and pulls hand back, so that replies agree on field names.
 * Counts start as plain numbers and get a `cloud_` or `local_` prefix according to the side that
 * they describe. A push result may leave out its status and counts; syncStatusOf and cloudCountsOf
 * fill in what is absent.
 */
import type { CloudSyncStatus } from '../library/LocalHotProduct';

/**
 * A batch of 451 rows therefore travels as chunks of 450 and 1.
 */
export const hotCollectorCloudChunkSize = 450;

/**
 * These are spread after the reply, so they win over fields of the same name.
 */
const bridgeLocalFields = {
  storage_mode: 'local',
  max_items_per_batch: null,
  cloud_chunk_size: hotCollectorCloudChunkSize,
};

/** Tells the extension how batches are stored and split. */
export const withBridgeLocalFields = <Reply extends object>(reply: Reply) => ({
  ...reply,
  ...bridgeLocalFields,
});

export interface RowCounts {
  inserted_count: number;
  duplicate_count: number;
  skipped_count: number;
}

/**
 * Shared by several results, so spread it into a new object and never change it.
 */
export const noRows: RowCounts = { inserted_count: 0, duplicate_count: 0, skipped_count: 0 };

export const asCloudCounts = (counts: RowCounts) => ({
  cloud_inserted_count: counts.inserted_count,
  cloud_duplicate_count: counts.duplicate_count,
  cloud_skipped_count: counts.skipped_count,
});

export const asLocalCounts = (counts: { inserted: number; duplicates: number; skipped: number }) => ({
  local_inserted_count: counts.inserted,
  local_duplicate_count: counts.duplicates,
  local_skipped_count: counts.skipped,
});

export interface ChunkResult extends RowCounts {
  /** From 1. */
  index: number;
  item_count: number;
  status: 'success';
  cloud_batch_id: string;
}

export const chunkReport = (results: ChunkResult[]) => ({
  count: results.length,
  size: hotCollectorCloudChunkSize,
  results,
});

export interface HotProductCloudSyncResult
  extends Partial<RowCounts>,
    Partial<ReturnType<typeof asCloudCounts>> {
  ok: boolean;
  sync_mode?: 'cloud';
  detail?: string;
  message?: string;
  cloud_sync_status?: CloudSyncStatus;
  local_batch_id?: string;
  batch_id?: string;
  client_batch_id?: string;
  cloud_batch_ids?: string[];
  chunks?: ReturnType<typeof chunkReport>;
  chunk_count?: number;
  item_count?: number;
}

/**
 * An explicit status wins. A push without a login has ok false but stays 'pending', which `ok`
 * alone would turn into 'failed'.
 */
export const syncStatusOf = (result: HotProductCloudSyncResult): CloudSyncStatus =>
  result.cloud_sync_status ?? (result.ok ? 'success' : 'failed');

/**
 * Absent counts become 0. The unprefixed fields are read, not the `cloud_` ones.
 */
export const cloudCountsOf = (result: HotProductCloudSyncResult) => asCloudCounts({ ...noRows, ...result });

/** The result of a push that stored nothing on the service, as far as the client knows. */
export const failedSync = (
  detail: string,
  message: string,
  status: CloudSyncStatus,
): HotProductCloudSyncResult =>
  withBridgeLocalFields({
    ok: false,
    detail,
    message,
    cloud_sync_status: status,
    ...asCloudCounts(noRows),
    chunks: chunkReport([]),
  });
