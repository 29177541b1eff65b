import type { HotProductFilter } from '../../contracts/hot-collector/HotProductFilter';
import { runWithConcurrency } from '../base/runWithConcurrency';
import { countIn } from './collectorTexts';
import type { HotCollectorClient } from './HotCollectorClient';
import { readAllSorted } from './readLibrary';

/**
 * Deletes on the service what a query lists in the local library. The service dates its products by their arrival there,
 * so the query's range of time would find others.
 */
export async function clearInCloud(
  cloud: HotCollectorClient,
  local: HotCollectorClient,
  query: HotProductFilter,
) {
  const { categories, rankType, firstOnList, keyword, shopKeyword } = query;
  const replies = await runWithConcurrency(await local.listMatchedBatches(query), async (batch) => {
    const { batchId, productUrls } = batch;
    const filter = { categories, rankType, firstOnList, keyword, shopKeyword, batchId };
    if (!productUrls) return cloud.clearProducts(filter);
    const wanted = new Set(productUrls.map((url) => url.toLowerCase()));
    const listed = (await readAllSorted(cloud, filter)).filter(({ productUrl }) =>
      wanted.has(productUrl.toLowerCase()),
    );
    await runWithConcurrency(listed, ({ id }) => cloud.deleteProduct(id));
    return { deleted_products: listed.length };
  });
  const sum = (...names: string[]) =>
    replies.reduce<number>((total, reply) => total + countIn(reply, ...names), 0);
  return {
    deleted_products: sum('deleted_products', 'deletedProducts'),
    deleted_batches: sum('deleted_batches', 'deletedBatches'),
  };
}
