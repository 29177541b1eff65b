/*
 * Shows a run the collected products and the state of the collector's bridge, and can write
 * products as JSON into a granted folder. The product operations read the store through
 * readProducts and reduce what they hand out with publicProduct. The export calls the same
 * function as the list, so both filter and page alike.
 */
import { bridgeState } from '../../hot-collector/bridge/bridgeServer';
import { readHotProductStore } from '../../hot-collector/library/hotProductStore';
import type { LocalHotProduct } from '../../hot-collector/library/LocalHotProduct';
import { ExternalInputError } from '../ExternalLocalRun';
import { isSafeId } from '../safeId';
import { writeFiles } from './exportOperations';
import { object } from './inputRules';
import { operation, outputGrant, search } from './LocalOperation';
import type { RunScope } from './RunScope';

/** No other field leaves this computer. */
const PUBLIC_FIELDS = [
  'id',
  'batch_id',
  'title',
  'product_url',
  'image_url',
  'category',
  'price_range',
  'shop_name',
  'sales_range',
  'captured_at',
] as const;

/**
 * Builds a new object from the listed names, so a field added to LocalHotProduct stays out until
 * it is listed too.
 */
const publicProduct = (product: LocalHotProduct) =>
  Object.fromEntries(PUBLIC_FIELDS.map((field) => [field, product[field]]));

const filter = { ...search, batch_id: isSafeId };

/** Needs no granted folder: the user allowed this feature, and only the public fields leave. */
const readProducts = async (run: RunScope) =>
  (await run.guarded(() => readHotProductStore(run.host))).products;

async function collectorProducts(
  {
    query = '',
    batch_id,
    offset = 0,
    limit = 50,
  }: { query?: string; batch_id?: string; offset?: number; limit?: number },
  run: RunScope,
) {
  // The title has to contain the query in the same case, unlike the search for assets. total
  // counts the matches before the page is cut: with 120 matches, offset 100 and limit 50 give 20
  // items and a total of 120.
  const kept = (await readProducts(run)).filter(
    (product) => product.title.includes(query) && (!batch_id || product.batch_id === batch_id),
  );
  return { items: kept.slice(offset, offset + limit).map(publicProduct), total: kept.length };
}

export const collectorOperations = {
  status: operation(object({}, {}), async (_input, { host }) => {
    const { running, error } = bridgeState(host);
    // A server that failed to listen counts as running but not available.
    return { running: running || error !== '', available: error === '' };
  }),

  'products.list': operation(object({}, filter), collectorProducts),

  'products.get': operation(object({ id: isSafeId }, {}), async ({ id }, run) => {
    // The stored id is turned into a string, because strict comparison with the text from the
    // input would miss a number.
    const product = (await readProducts(run)).find((entry) => String(entry.id) === id);
    if (!product) throw new ExternalInputError();
    return { item: publicProduct(product) };
  }),

  'products.export': operation(object(outputGrant, filter), async (input, run) => {
    // One export holds a single page: 50 products unless a limit is given, and at most 100. The
    // count below is that of the written items, not of all matches.
    const { items } = await collectorProducts(input, run);
    const file = { relative_path: 'products.json', content: JSON.stringify(items, null, 2) };
    const { files } = await writeFiles({ directory_id: input.directory_id, files: [file] }, run);
    return { ...files[0], count: items.length };
  }),
};
