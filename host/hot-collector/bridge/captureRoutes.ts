/*
 * Serves the two POST routes through which an extension delivers captured products. One stores the
 * rows locally, pushes them to the cloud and records the outcome on the stored batch; the other
 * only pushes. Both get a parsed body and the session of the request, and return a `BridgeReply`
 * for the caller to write. They differ in what counts as failure: a failed push spoils only the
 * second route's answer.
 */
import type { PlainRecord } from '../../../contracts/values/records';
import { maskedMessage } from '../../cloud/maskedMessage';
import type { HotCollectorSession } from '../collectorSession';
import { changeHotProductStore } from '../library/hotProductStore';
import { type HotProductSaveResult, saveLocalHotProductBatch } from '../library/saveLocalHotProductBatch';
import { hotProductPayloadItems, localString } from '../localFields';
import { markHotProductBatchCloudSyncFailed, markHotProductBatchCloudSyncResult } from '../sync/markBatch';
import {
  cloudSyncFailureMessage,
  syncHotProductBatchToCloud,
  trySyncHotProductBatchToCloud,
} from '../sync/pushBatch';
import { CloudRefusal } from '../sync/requestCloudJson';
import {
  asLocalCounts,
  chunkReport,
  cloudCountsOf,
  type HotProductCloudSyncResult,
  syncStatusOf,
  withBridgeLocalFields,
} from '../sync/syncResults';
import { type BridgeReply, bridgeRefusal } from './BridgeReply';

/** A POST route of the bridge, with its texts for a body that can't be read. */
export interface CaptureRoute {
  tooLarge: string;
  invalidJson: string;
  serve(body: PlainRecord, session: HotCollectorSession): Promise<BridgeReply>;
}

/**
 * Keyed by the exact path; the caller looks a route up only for POST requests.
 */
export const captureRoutes = new Map<string, CaptureRoute>(
  Object.entries({
    '/hot-collector/bridge/batches': {
      tooLarge: '本地爆款库单次同步内容过大，请减少本次同步数据后重试',
      invalidJson: '爆款采集同步数据格式错误，请更新插件后重试',
      serve: storeAndPush,
    },
    '/hot-collector/bridge/cloud-sync': {
      tooLarge: '云端同步内容过大，请减少本次同步数据后重试',
      invalidJson: '云端同步数据格式错误，请更新插件后重试',
      serve: pushDirectly,
    },
  }),
);

/** Answers 200 once the rows are stored, whatever becomes of the push. */
async function storeAndPush(body: PlainRecord, session: HotCollectorSession): Promise<BridgeReply> {
  let saved: HotProductSaveResult;
  try {
    // Comes first, so that the rows are kept even when the cloud can't be reached. If it fails,
    // nothing is pushed.
    saved = await saveLocalHotProductBatch(body, session);
  } catch (error) {
    return bridgeRefusal(
      500,
      'local_hot_product_write_failed',
      `本地爆款库写入失败：${maskedMessage(error, '未知错误')}`,
    );
  }
  // Reports a failed push as a result with `ok` false instead of throwing, so the outcome can
  // still be recorded.
  const pushed = await trySyncHotProductBatchToCloud(body, session, saved.batch);
  const transfer = {
    batchId: saved.batch.batch_id,
    rows: hotProductPayloadItems(body),
    earlier: saved.earlier,
  };
  // A store change of its own, after the push, so that no change is held open while the cloud
  // answers. Success is marked with the rows and `earlier` from the save, failure needs only the
  // batch's id.
  await changeHotProductStore(session, (draft) =>
    pushed.ok
      ? markHotProductBatchCloudSyncResult(draft, transfer, pushed)
      : markHotProductBatchCloudSyncFailed(draft, transfer.batchId, pushed),
  );
  return { status: 200, body: buildHotCollectorBridgeBatchResponse(saved, pushed) };
}

/** Answers with the outcome of the push, which is not recorded on the local batch. */
async function pushDirectly(body: PlainRecord, session: HotCollectorSession): Promise<BridgeReply> {
  try {
    const pushed = await syncHotProductBatchToCloud(body, session);
    // A push that ends without an exception can still have failed, which gives 400.
    return { status: pushed.ok ? 200 : 400, body: pushed };
  } catch (error) {
    return bridgeRefusal(
      error instanceof CloudRefusal ? error.status : 500,
      'cloud_sync_failed',
      cloudSyncFailureMessage(error),
    );
  }
}

/**
 * `ok` speaks for the local save alone: after a failed push it is still true, and
 * `cloud_sync_status` and `cloud_message` tell the rest. A push without chunks gets an empty
 * report, so the field is present either way.
 */
const buildHotCollectorBridgeBatchResponse = (
  saved: HotProductSaveResult,
  pushed: HotProductCloudSyncResult,
) =>
  withBridgeLocalFields({
    ok: true,
    batch_id: saved.batch.batch_id,
    client_batch_id: saved.batch.client_batch_id,
    ...asLocalCounts(saved),
    ...cloudCountsOf(pushed),
    cloud_sync_status: syncStatusOf(pushed),
    cloud_message: localString(pushed.message, 300),
    chunks: pushed.chunks ?? chunkReport([]),
    local_batch: saved.batch,
    cloud_sync: pushed,
  });
