/*
 * Keeps hot products in memory, grouped in batches that arrive in chunks. A chunk joins the batch
 * with its client id or opens a new one, and its rows become products keyed by address. Listing
 * and removal share one matching step, which pairs each batch with those of its products that pass
 * the filter and leaves out batches where none do.
 */
import { fields, text } from '../http/read';
import { Refusal } from '../http/refusals';
import type { Clock } from '../state/Clock';
import type { HotProductFilter } from './readFilter';

const BATCH_FIELDS = ['batch_time', 'platform', 'rank_type', 'category', 'source_page', 'page_url'] as const;
const PRODUCT_FIELDS = [
  'image_url',
  'title',
  'shop_name',
  'price_range',
  'gmv_range',
  'sales_range',
  'conversion_rate',
] as const;
const MAX_CHUNK_ROWS = 450;

/**
 * Turns a list of field names into a record type, so the constants above define both the types and
 * what pickTexts copies.
 */
type Texts<Names extends readonly string[]> = Record<Names[number], string>;

export interface Product extends Texts<typeof PRODUCT_FIELDS> {
  id: string;
  rank: string;
  product_url: string;
  category: string;
  category_path: string;
  rank_type: string;
  first_on_list: boolean;
  captured_at: string;
}

interface Batch extends Texts<typeof BATCH_FIELDS> {
  id: string;
  client_batch_id: string;
  created_at: string;
  /** By lower-case product address. */
  products: Map<string, Product>;
}

const pickTexts = <Names extends readonly string[]>(source: Record<string, unknown>, names: Names) =>
  Object.fromEntries(names.map((name) => [name, text(source[name])])) as Texts<Names>;

/** The hot products of one account, newest batch first. */
export class HotProducts {
  private batches: Batch[] = [];
  /**
   * Batches and products draw on one counter: the first batch is hpb_1 and its first product hp_2.
   */
  private lastId = 0;
  private readonly clock: Clock;

  constructor(clock: Clock) {
    this.clock = clock;
  }

  /** Adds a chunk to its batch. Rows that the batch already holds count as duplicates. */
  accept(body: Record<string, unknown>) {
    const clientId = text(body.client_batch_id, body.batch_id);
    const rows = body.products;
    if (!clientId || !Array.isArray(rows) || rows.length > MAX_CHUNK_ROWS) {
      throw new Refusal('badRequest', `a chunk needs a batch id and at most ${MAX_CHUNK_ROWS} products`);
    }
    // The batch's own fields are read only when it is opened; those sent with later chunks are
    // ignored.
    const batch =
      this.batches.find((known) => known.client_batch_id === clientId) ?? this.open(clientId, body);
    const reply = { batch_id: batch.id, inserted_count: 0, duplicate_count: 0, skipped_count: 0 };
    for (const row of rows.map(fields)) {
      const address = text(row.product_url, row.productUrl, row.url, row.商品链接, row.链接);
      // The address is the key, so a row without one cannot be stored. A duplicate leaves the
      // stored product as it was, and the three counts add up to the number of rows.
      if (!address) reply.skipped_count += 1;
      else if (batch.products.has(address.toLowerCase())) reply.duplicate_count += 1;
      else {
        batch.products.set(address.toLowerCase(), this.product(row, address, batch));
        reply.inserted_count += 1;
      }
    }
    return reply;
  }

  listBatches(filter: HotProductFilter) {
    // Takes the map of products out of the reply and puts its size in. That size covers the whole
    // batch, even if the filter passes only some of its products.
    return this.matching(filter).map(({ batch: { products, ...batch } }) => ({
      ...batch,
      product_count: products.size,
    }));
  }

  listProducts(filter: HotProductFilter): Product[] {
    return this.matching(filter).flatMap(({ products }) => products);
  }

  /** Removes the matching products and the batches that this empties. */
  remove(filter: HotProductFilter) {
    // The matches hold arrays copied from the maps, so deleting below disturbs neither the loop
    // nor the count in the reply.
    const matches = this.matching(filter);
    for (const { batch, products } of matches) {
      // product_url keeps the case in which it was sent, so it must be lowered here as accept
      // does, or the key would not be found.
      for (const product of products) batch.products.delete(product.product_url.toLowerCase());
    }
    const before = this.batches.length;
    this.batches = this.batches.filter((batch) => batch.products.size > 0);
    return {
      deleted_products: matches.flatMap(({ products }) => products).length,
      deleted_batches: before - this.batches.length,
    };
  }

  private matching(filter: HotProductFilter) {
    return this.batches
      .filter((batch) => filter.batch?.(batch) ?? true)
      .map((batch) => ({
        batch,
        products: [...batch.products.values()].filter((product) => filter.product?.(product) ?? true),
      }))
      .filter(({ products }) => products.length > 0);
  }

  private open(clientId: string, body: Record<string, unknown>): Batch {
    const batch = {
      id: `hpb_${++this.lastId}`,
      client_batch_id: clientId,
      ...pickTexts(body, BATCH_FIELDS),
      created_at: this.clock.stamp(),
      products: new Map(),
    };
    // Putting new batches in front is what keeps the newest first; nothing sorts them later.
    this.batches.unshift(batch);
    return batch;
  }

  private product(row: Record<string, unknown>, address: string, batch: Batch): Product {
    // A row that names no category takes its batch's, and both category fields get the same value.
    const category = text(row.category_path, row.category, batch.category);
    return {
      id: `hp_${++this.lastId}`,
      ...pickTexts(row, PRODUCT_FIELDS),
      rank: typeof row.rank === 'number' ? String(row.rank) : text(row.rank),
      product_url: address,
      category,
      category_path: category,
      rank_type: text(row.rank_type, batch.rank_type),
      first_on_list: (row.first_on_list ?? row.first_listed) === true,
      captured_at: text(row.captured_at, batch.batch_time),
    };
  }
}
