import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { asArray, asPlainObject, record } from '../../../contracts/values/records';
import { jsonListPieces } from '../../files/jsonListPieces';
import { ParsedFileCache } from '../../files/ParsedFileCache';
import { queuePerKey, replaceFile } from '../../files/replaceFile';
import { assertHotCollectorSessionCurrent, type HotCollectorSession } from '../collectorSession';
import { localNumber } from '../localFields';
import type { LocalHotProduct, LocalHotProductBatch } from './LocalHotProduct';

/** The library that all accounts of this computer share. Both lists are newest first. */
export interface HotProductStore {
  nextBatchId: number;
  nextProductId: number;
  batches: readonly LocalHotProductBatch[];
  products: readonly LocalHotProduct[];
}

export const hotProductsLocalStorePath = (owner: { userData: string }): string =>
  join(owner.userData, 'hot_products_local_v1.json');

const emptyHotProductStore: HotProductStore = { nextBatchId: 1, nextProductId: 1, batches: [], products: [] };

const stores = new ParsedFileCache(async (path) => parseStore(await readFile(path, 'utf8')));

/** Never fails: an unreadable library reads as empty. Readers share the result, and a change produces a new one. */
export const readHotProductStore = (owner: { userData: string }): Promise<Readonly<HotProductStore>> =>
  stores.read(hotProductsLocalStorePath(owner)).catch(() => emptyHotProductStore);

/**
 * Runs one change at a time. `change` edits a draft whose batches are copies, and replaces its lists to add or
 * remove records; returning null writes nothing. It is synchronous, so the queue is never held during a cloud call.
 */
export function changeHotProductStore<Result>(
  session: HotCollectorSession,
  change: (draft: HotProductStore) => Result,
): Promise<Result> {
  const path = hotProductsLocalStorePath(session.host);
  const check = () => assertHotCollectorSessionCurrent(session);
  return queuePerKey(path, async () => {
    const store = (await stores.readToChange(path)) ?? emptyHotProductStore;
    check();
    const draft = { ...store, batches: store.batches.map((batch) => ({ ...batch })) };
    const result = change(draft);
    if (result === null) return result;
    await replaceFile(path, storePieces(draft), { check });
    await stores.written(path, draft);
    check();
    return result;
  });
}

/** Accepts any of a batch's three ids. The serial number wins, because an id from outside may look like one. */
export const findBatch = (
  { batches }: Readonly<HotProductStore>,
  id: string,
): LocalHotProductBatch | undefined =>
  batches.find((batch) => batch.id === id) ??
  batches.find((batch) => batch.batch_id === id || batch.client_batch_id === id);

export const productsOfBatch = (
  store: Readonly<HotProductStore>,
  batch: LocalHotProductBatch,
): LocalHotProduct[] => store.products.filter((product) => product.batch_id === batch.batch_id);

function parseStore(text: string): HotProductStore {
  const stored = record(JSON.parse(text));
  if (!stored) throw new Error('The library is not an object');
  const records = <Row>(list: unknown) => asArray(list).map(asPlainObject) as Row[];
  return {
    nextBatchId: Math.max(1, localNumber(stored.nextBatchId)),
    nextProductId: Math.max(1, localNumber(stored.nextProductId)),
    batches: records(stored.batches),
    products: records(stored.products),
  };
}

function* storePieces(store: HotProductStore): Generator<string> {
  yield `{\n  "nextBatchId": ${store.nextBatchId},\n  "nextProductId": ${store.nextProductId},\n  "batches": `;
  yield* jsonListPieces(store.batches, '  ');
  yield ',\n  "products": ';
  yield* jsonListPieces(store.products, '  ');
  yield '\n}';
}
