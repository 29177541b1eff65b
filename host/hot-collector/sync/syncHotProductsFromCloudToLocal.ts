/*
 * Copies the account's batches from the service into the local library. cloudPages yields the
 * batch list page by page, and importBatches finishes one page before the next is requested. For
 * each batch, asDuplicates decides from the stored state whether the products need fetching;
 * fetched rows are then added to the library in one change per page. The PulledBatch entries
 * gathered on the way make up the counts of the reply, also when a later page of the batch list is
 * refused.
 */
import { collectorPayload, listFromPayload } from '../../../contracts/hot-collector/collectorPayload';
import { HOT_PRODUCT_FIELD_NAMES } from '../../../contracts/hot-collector/fieldNames';
import {
  type HotProductFilter,
  hotProductFilterParams,
} from '../../../contracts/hot-collector/HotProductFilter';
import type { PlainRecord } from '../../../contracts/values/records';
import { maskText } from '../../cloud/maskText';
import { type HotCollectorSession, NOT_LOGGED_IN_MESSAGE } from '../collectorSession';
import { changeHotProductStore, type HotProductStore, readHotProductStore } from '../library/hotProductStore';
import { addHotProductBatch } from '../library/saveLocalHotProductBatch';
import { localNumber, localValue } from '../localFields';
import { cloudHotProductItemToLocal, readCloudBatch, readPullFilter } from './cloudRecords';
import { markHotProductBatchCloudSyncResult } from './markBatch';
import { CloudRefusal, requestCloudJson } from './requestCloudJson';
import { asLocalCounts, withBridgeLocalFields } from './syncResults';

const batchList = { path: '/client/hot-products/batches', key: 'batches', pageSize: 100 };
const productList = { path: '/client/hot-products', key: 'products', pageSize: 200 };
/** Ends a pull from a service that answers full pages for ever. */
const MAX_PAGES = 1000;

interface PulledBatch extends ReturnType<typeof asLocalCounts> {
  batch_id: string;
  cloud_batch_id?: string;
  product_count: number;
  status: 'success' | 'empty';
}

/** Imports the account's batches. A refused batch list is a result; any other failure is thrown. */
export async function syncHotProductsFromCloudToLocal(request: unknown, session: HotCollectorSession) {
  // `failure` reads this list when it is called, so a refusal on the second page still reports
  // what the first one imported.
  const batches: PulledBatch[] = [];
  const failure = (detail: string, message: string, status: string) =>
    withBridgeLocalFields({
      ok: false,
      detail,
      message,
      cloud_to_local_sync_status: status,
      ...summarize(batches),
    });
  if (!session.token) return failure('not_logged_in', NOT_LOGGED_IN_MESSAGE, 'pending');

  const filter = readPullFilter(request);
  try {
    for await (const page of cloudPages(batchList, filter, session))
      batches.push(...(await importBatches(page, filter, session)));
  } catch (error) {
    // A refusal that gets here comes from the batch list, since fetchCloudHotProductsForBatch
    // turns those of the product list into plain errors.
    if (!(error instanceof CloudRefusal)) throw error;
    return failure(
      'cloud_to_local_sync_failed',
      `云端数据同步到本地失败：${maskText(error.describe('云端批次接口'))}`,
      'failed',
    );
  }
  const summary = summarize(batches);
  // Duplicates count as synced here: 3 new rows and 198 known ones are reported as 201. Skipped
  // rows alone give the other message.
  const message =
    summary.local_inserted_count + summary.local_duplicate_count > 0
      ? `已从云端同步 ${summary.product_count} 条商品到本地`
      : '云端暂无需要同步到本地的新数据';
  return withBridgeLocalFields({
    ok: true,
    sync_mode: 'cloud_to_local',
    cloud_to_local_sync_status: 'success',
    message,
    ...summary,
  });
}

function summarize(batches: PulledBatch[]) {
  // The type admits just the names ending in `_count`, which are numbers, so an id cannot be
  // summed by mistake.
  const sum = (name: Extract<keyof PulledBatch, `${string}_count`>) =>
    batches.reduce((total, batch) => total + batch[name], 0);
  return {
    local_inserted_count: sum('local_inserted_count'),
    local_duplicate_count: sum('local_duplicate_count'),
    local_skipped_count: sum('local_skipped_count'),
    batch_count: batches.length,
    product_count: sum('product_count'),
    batches,
  };
}

/**
 * queryId serves to ask for the products and is kept out of what is stored.
 */
type CloudBatch = Omit<ReturnType<typeof readCloudBatch>, 'queryId'>;

interface FetchedBatch {
  request: CloudBatch;
  rows: PlainRecord[];
}

/** The outcome for a batch of which the service has no products that are new here, else null. */
function asDuplicates(
  store: Readonly<HotProductStore>,
  { client_batch_id, product_count }: CloudBatch,
): PulledBatch | null {
  const batch = store.batches.find((known) => known.client_batch_id === client_batch_id);
  // A batch that is not fully synced is read whatever its count, because the rows that the service
  // returns may settle its status.
  if (batch?.cloud_sync_status !== 'success') return null;
  const { batch_id, item_count, deleted_keys = [] } = batch;
  // Deleted products still count on the service. With 2 rows here and 1 deleted, a count of 3
  // holds nothing new, while 4 means that the list must be read.
  if (product_count > localNumber(item_count) + deleted_keys.length) return null;
  const counts = asLocalCounts({ inserted: 0, duplicates: product_count, skipped: 0 });
  return { batch_id, cloud_batch_id: client_batch_id, ...counts, product_count, status: 'success' };
}

/** Stores a page of batches in one change, since each writes the whole library. */
async function importBatches(
  page: unknown[],
  filter: HotProductFilter,
  session: HotCollectorSession,
): Promise<PulledBatch[]> {
  // Read anew for each page, so this page sees what the previous one stored. It serves for the
  // comparison; changes go to the draft below.
  const store = await readHotProductStore(session.host);
  const fetched: FetchedBatch[] = [];
  const pulled: PulledBatch[] = [];
  try {
    for (const value of page) {
      const { queryId, ...request } = readCloudBatch(value);
      const duplicates = asDuplicates(store, request);
      if (duplicates) {
        pulled.push(duplicates);
        continue;
      }
      // batchId comes after the spread, so it replaces one in the user's filter.
      const products = await fetchCloudHotProductsForBatch({ ...filter, batchId: queryId }, session);
      const rows = products.map((product) => cloudHotProductItemToLocal(product, request.batch_time));
      fetched.push({ request, rows });
    }
  } finally {
    // After a failure, what came before it is kept.
    await changeHotProductStore(session, (draft) => {
      // Imports on one draft in list order, so a batch listed twice finds the rows of its first
      // import.
      const outcomes = fetched.map((batch) => importBatch(draft, batch));
      pulled.push(...outcomes.map(({ batch }) => batch));
      // Null means that nothing needs saving, which spares a rewrite of the library when the rows
      // were all known.
      return outcomes.some(({ isChanged }) => isChanged) || null;
    });
  }
  return pulled;
}

function importBatch(
  draft: HotProductStore,
  { request, rows }: FetchedBatch,
): { batch: PulledBatch; isChanged: boolean } {
  const cloudId = request.client_batch_id;
  // An empty batch is reported under the service's id but gets no local record.
  if (rows.length === 0) {
    const counts = asLocalCounts({ inserted: 0, duplicates: 0, skipped: 0 });
    return { batch: { batch_id: cloudId, ...counts, product_count: 0, status: 'empty' }, isChanged: false };
  }
  const saved = addHotProductBatch(draft, { ...request, products: rows });
  const { batch, earlier, inserted } = saved;
  const batchId = batch.batch_id;
  // Known rows still matter when the batch was not synced: four duplicates change nothing in a
  // 'success' batch, but in a 'failed' one they show that the service has those rows.
  const isChanged = inserted > 0 || earlier.cloud_sync_status !== 'success';
  if (isChanged) {
    const outcome = { ok: true, message: '已从云端同步到本地', cloud_batch_ids: [cloudId] };
    // The rows came from the service, so they are recorded as a successful transfer. `earlier`
    // hands over the state from before the add, so a gap in other rows is not forgotten.
    markHotProductBatchCloudSyncResult(draft, { batchId, rows, earlier }, outcome);
  } else {
    // Puts back the fields as they were before the add. The draft may still be saved because of
    // another batch on the page.
    Object.assign(batch, earlier);
  }
  const counts = { cloud_batch_id: cloudId, ...asLocalCounts(saved), product_count: rows.length };
  return { batch: { batch_id: batchId, ...counts, status: 'success' }, isChanged };
}

async function fetchCloudHotProductsForBatch(
  filter: HotProductFilter,
  session: HotCollectorSession,
): Promise<unknown[]> {
  const products: unknown[] = [];
  try {
    for await (const page of cloudPages(productList, filter, session)) products.push(...page);
  } catch (error) {
    // Changing the class keeps the caller from reporting this as a refused batch list; the pull
    // then ends with an error.
    throw error instanceof CloudRefusal ? new Error(error.describe('云端商品接口')) : error;
  }
  return products;
}

/** The pages of a list, fetched one after another. */
async function* cloudPages(list: typeof batchList, filter: HotProductFilter, session: HotCollectorSession) {
  let fetched = 0;
  for (let page = 1; page <= MAX_PAGES; page += 1) {
    const query = new URLSearchParams([
      ['page', String(page)],
      ['limit', String(list.pageSize)],
      ...hotProductFilterParams(filter),
    ]);
    const reply = await requestCloudJson(session, `${list.path}?${query}`);
    const records = listFromPayload(reply, [list.key, 'items', 'results', 'data']);
    // The generator pauses here until the caller has dealt with the page, so an error there stops
    // further requests.
    yield records;
    fetched += records.length;
    const total = localValue(collectorPayload(reply), HOT_PRODUCT_FIELD_NAMES.total);
    // A short page ends the list, and so does reaching the total. With a total of 201, page one
    // gives 200 and goes on, and page two gives 1 and stops. Without a total, exactly 200 products
    // cost a second, empty page.
    if (records.length < list.pageSize || (total !== undefined && fetched >= localNumber(total))) return;
  }
  // Reached when the last permitted page is still full and the total, if given, is not met. Pages
  // yielded before stay with the caller.
  throw new Error('云端数据过多，请缩小筛选范围后重试');
}
