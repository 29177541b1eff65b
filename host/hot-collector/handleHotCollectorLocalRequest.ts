/*
 * Maps the page's HTTP-like requests onto the local library and the cloud sync, and wraps each
 * result as an HTTP-like reply. The session is captured once, before any waiting, and goes along
 * to every change and sync, so that a login change in between can be noticed. Lists need just the
 * host from it. An error thrown anywhere on the way ends as a 500 reply with a masked message.
 */
import type { BridgeHttpResult } from '../../contracts/bridge/cloudChannels';
import type { HotCollectorLocalRequest } from '../../contracts/bridge/hotCollectorChannels';
import type { HostContext } from '../bridge/HostContext';
import { maskedMessage } from '../cloud/maskedMessage';
import { captureHotCollectorSession, type HotCollectorSession } from './collectorSession';
import { changeHotProductStore, readHotProductStore } from './library/hotProductStore';
import { listMatchedBatches } from './library/listMatchedBatches';
import {
  clearLocalHotProducts,
  deleteLocalHotProduct,
  deleteLocalHotProductBatch,
} from './library/localDeletions';
import { listLocalHotProductBatches, listLocalHotProducts } from './library/localLists';
import { retryLocalHotProductCloudSync } from './sync/retryLocalHotProductCloudSync';
import { syncHotProductsFromCloudToLocal } from './sync/syncHotProductsFromCloudToLocal';

const PRODUCTS = '/client/hot-products';
const BATCHES = `${PRODUCTS}/batches`;

const ok = (reply: unknown): BridgeHttpResult => ({
  ok: true,
  status: 200,
  statusText: 'OK',
  body: JSON.stringify(reply),
});
const failure = (status: number, statusText: string, detail: string): BridgeHttpResult => ({
  ok: false,
  status,
  statusText,
  body: JSON.stringify({ detail }),
});

/** Answers the page from the local library, in the form that the service would. Never rejects. */
export const handleHotCollectorLocalRequest = (
  host: HostContext,
  request: HotCollectorLocalRequest,
): Promise<BridgeHttpResult> =>
  route(request, captureHotCollectorSession(host)).catch((error) =>
    failure(500, 'local-hot-collector-error', maskedMessage(error, 'local_hot_collector_error')),
  );

/**
 * Being async, it turns synchronous throws, such as those of `new URL` or `decodeURIComponent`,
 * into rejections that the handler's `catch` receives.
 */
async function route(
  request: HotCollectorLocalRequest,
  session: HotCollectorSession,
): Promise<BridgeHttpResult> {
  // The base merely lets a relative path be parsed; no request goes to it.
  const { pathname, searchParams } = new URL(request.path || '/', 'http://127.0.0.1');
  const call = `${(request.method || 'GET').toUpperCase()} ${pathname}`;
  // Negative indexes count from the end: in `/client/hot-products/batches/7/cloud-sync`, -2 gives
  // `7`. Decoding after the split keeps an escaped slash inside its id. A malformed escape such as
  // `%E0` throws.
  const segment = (index: number) => decodeURIComponent(pathname.split('/').at(index) ?? '');

  switch (call) {
    case `GET ${BATCHES}`:
      return ok(listLocalHotProductBatches(await readHotProductStore(session.host), searchParams));
    case `GET ${PRODUCTS}`:
      return ok(listLocalHotProducts(await readHotProductStore(session.host), searchParams));
    case `GET ${PRODUCTS}/matched-batches`:
      return ok(listMatchedBatches(await readHotProductStore(session.host), searchParams));
    case `POST ${PRODUCTS}/cloud-to-local-sync`:
      return ok(await syncHotProductsFromCloudToLocal(request.body, session));
    case `DELETE ${PRODUCTS}`:
      return ok(await changeHotProductStore(session, (draft) => clearLocalHotProducts(draft, searchParams)));
    case 'GET /client/hot-collector/plugin-tokens':
      return ok({ total: 0, items: [] });
  }
  if (call.startsWith(`POST ${BATCHES}/`) && call.endsWith('/cloud-sync')) {
    return ok(await retryLocalHotProductCloudSync(segment(-2), session));
  }
  if (call.startsWith(`DELETE ${BATCHES}/`)) {
    // A null result means that no batch matched. `changeHotProductStore` then writes nothing, and
    // the page gets a 404.
    const reply = await changeHotProductStore(session, (draft) =>
      deleteLocalHotProductBatch(draft, segment(-1)),
    );
    return reply ? ok(reply) : failure(404, 'not-found', '采集批次不存在。');
  }
  // This prefix also matches batch paths, so the batch branch has to stay above it. Otherwise
  // deleting batch `7` would look for a product with that id.
  if (call.startsWith(`DELETE ${PRODUCTS}/`)) {
    return ok(await changeHotProductStore(session, (draft) => deleteLocalHotProduct(draft, segment(-1))));
  }
  return failure(404, 'not-found', 'local_hot_collector_not_found');
}
