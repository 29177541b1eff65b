import { localDedupeKey, localNumber } from '../localFields';
import { findBatch, type HotProductStore } from './hotProductStore';
import { matchingProducts, readLocalQuery } from './localQuery';

/** Null when there is no such batch. */
export function deleteLocalHotProductBatch(draft: HotProductStore, id: string) {
  const target = findBatch(draft, id);
  if (!target) return null;
  const isOther = ({ batch_id }: { batch_id: string }) => batch_id !== target.batch_id;
  draft.batches = draft.batches.filter(isOther);
  draft.products = draft.products.filter(isOther);
  return { deleted: true, batch_id: id };
}

/** A batch stays when it loses its last product. */
export function deleteLocalHotProduct(draft: HotProductStore, id: string) {
  const target = draft.products.find((product) => product.id === id);
  draft.products = draft.products.filter((product) => product.id !== id);
  const batch = target && draft.batches.find(({ batch_id }) => batch_id === target.batch_id);
  if (batch) {
    batch.inserted_count = Math.max(0, localNumber(batch.inserted_count) - 1);
    batch.item_count = Math.max(0, localNumber(batch.item_count) - 1);
    batch.deleted_keys = [...(batch.deleted_keys ?? []), localDedupeKey(batch.batch_id, target.product_url)];
  }
  return { deleted: target !== undefined, product_id: id };
}

/**
 * Removes the matching products and the batches that this empties; without a filter, everything. Products from
 * `before_id` on came after the user had been asked, and stay.
 */
export function clearLocalHotProducts(draft: HotProductStore, params: URLSearchParams) {
  const beforeId = localNumber(params.get('before_id')) || Infinity;
  const isAll = [...params.keys()].every((name) => name === 'before_id');
  const matches = isAll ? draft.products : matchingProducts(draft, readLocalQuery(params));
  const removed = new Set(matches.filter(({ id }) => localNumber(id) < beforeId));
  draft.products = draft.products.filter((product) => !removed.has(product));
  const remaining = new Map((isAll ? draft.batches : [...removed]).map(({ batch_id }) => [batch_id, 0]));
  for (const { batch_id } of draft.products) {
    const count = remaining.get(batch_id);
    if (count !== undefined) remaining.set(batch_id, count + 1);
  }
  draft.batches = draft.batches.flatMap((batch) => {
    const count = remaining.get(batch.batch_id);
    if (count === undefined) return batch;
    return count === 0 ? [] : { ...batch, inserted_count: count, item_count: count };
  });
  return { deleted: removed.size, ok: true };
}
