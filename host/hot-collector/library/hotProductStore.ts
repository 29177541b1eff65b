import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { asArray, asPlainObject, record } from '../../../contracts/values/records';
import { retryWhileHeld } from '../../../desktop/system/retryWhileHeld';
import { errorCode } from '../../files/errorCode';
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

/** A text of more than about 536 million characters can't be read back. */
const MOST_CHARACTERS = 400_000_000;
const TOO_LARGE = 'ERR_STRING_TOO_LONG';

const stores = new ParsedFileCache(async (path) => parseStore(await readLibraryText(path)));

/** A library that is too large gets an error code, since it isn't damaged. */
const readLibraryText = (path: string): Promise<string> =>
  retryWhileHeld(() => readFile(path, 'utf8')).catch((error) => {
    if (errorCode(error) && errorCode(error) !== TOO_LARGE) throw error;
    throw Object.assign(new Error('本机爆款库过大，无法读取，请联系客服处理', { cause: error }), {
      code: TOO_LARGE,
    });
  });

/** An unreadable library reads as empty. Readers share the result, and a change produces a new one. */
export const readHotProductStore = (owner: { userData: string }): Promise<Readonly<HotProductStore>> =>
  stores.read(hotProductsLocalStorePath(owner)).catch((error) => {
    if (errorCode(error) === TOO_LARGE) throw error;
    return emptyHotProductStore;
  });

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
    await replaceFile(path, upTo(MOST_CHARACTERS, storePieces(draft)), { check });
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

export function* upTo(mostCharacters: number, pieces: Iterable<string>): Generator<string> {
  let characters = 0;
  for (const piece of pieces) {
    characters += piece.length;
    if (characters > mostCharacters) throw new Error('本机爆款库已满，请先清理旧的采集数据');
    yield piece;
  }
}

function* storePieces(store: HotProductStore): Generator<string> {
  yield `{\n  "nextBatchId": ${store.nextBatchId},\n  "nextProductId": ${store.nextProductId},\n  "batches": `;
  yield* jsonListPieces(store.batches, '  ');
  yield ',\n  "products": ';
  yield* jsonListPieces(store.products, '  ');
  yield '\n}';
}
