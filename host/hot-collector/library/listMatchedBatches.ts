import { localNumber } from '../localFields';
import type { HotProductStore } from './hotProductStore';
import { matchingProducts, readLocalQuery } from './localQuery';

interface MatchedBatch {
  client_batch_id: string;
  /** Those of the matches, if the batch has other products that only the range of time or `before_id` leaves out. */
  product_urls?: string[];
}

/** The batches of the matching products, of which those from `before_id` on don't count. */
export function listMatchedBatches(
  store: Readonly<HotProductStore>,
  params: URLSearchParams,
): { batches: MatchedBatch[] } {
  const query = readLocalQuery(params);
  const beforeId = localNumber(params.get('before_id')) || Infinity;
  const matches = new Set(matchingProducts(store, query).filter(({ id }) => localNumber(id) < beforeId));
  const urls = new Map<string, string[]>();
  const partial = new Set<string>();
  for (const product of matchingProducts(store, { ...query, window: { start: null, end: null } })) {
    const { batch_id, product_url } = product;
    const listed = urls.get(batch_id) ?? [];
    if (!matches.has(product)) partial.add(batch_id);
    else if (listed.push(product_url) === 1) urls.set(batch_id, listed);
  }
  return {
    batches: store.batches.flatMap(({ batch_id, client_batch_id, deleted_keys = [] }) => {
      const product_urls = urls.get(batch_id);
      if (!product_urls) return [];
      const batch = { client_batch_id: client_batch_id || batch_id };
      // Products that were deleted on this computer alone stay on the service.
      return partial.has(batch_id) || deleted_keys.length > 0 ? { ...batch, product_urls } : batch;
    }),
  };
}
