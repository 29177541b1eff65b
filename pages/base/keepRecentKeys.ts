import { textList } from '../../contracts/values/fieldText';
import { readStoredJson } from './readStoredJson';
import { type PageStorage, surroundings } from './surroundings';
import { isWritten } from './writeIfRoom';

/** Bounds a family of keys `<prefix><id>`: notes that `id` was just written, and removes the least recently written. */
export function keepRecentKeys(
  prefix: string,
  id: string,
  limit: number,
  storage: PageStorage = surroundings.storage,
): void {
  const orderKey = `orvx.recent:${prefix}`;
  const order = textList(readStoredJson(orderKey, storage));
  if (order[0] === id) return;
  const ids = [id, ...order.filter((other) => other !== id)];
  for (const old of ids.splice(limit)) storage.removeItem(prefix + old);
  isWritten(orderKey, JSON.stringify(ids), storage);
}
