import { asPlainObject } from '../../../contracts/values/records';
import { scopedStorageKey } from '../../base/accountScope';
import { isWithin } from '../../base/isWithin';
import { readStoredJson } from '../../base/readStoredJson';
import { storageKeys } from '../../base/storageKeys';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { Message } from '../../ui/Tone';

const openOrdersStorageKey = 'orvx.orders.open.v1';
/** Somebody may never sign in here again. */
const TOLD_FOR_MS = 7 * 24 * 60 * 60_000;

/** `name` is how the signed-in account is shown to the next user of this computer. */
export function noteOpenOrders(name: string, count: number): void {
  const key = scopedStorageKey(openOrdersStorageKey);
  if (asPlainObject(readStoredJson(key)).count === (count || undefined)) return;
  // Many accounts are named by a phone number, which is nobody else's business.
  const shown = name.replace(/(?<=\d{3})\d+(?=\d{4})/, '****');
  if (count > 0) writeIfRoom(key, JSON.stringify({ name: shown, count, at: surroundings.now() }));
  else surroundings.storage.removeItem(key);
}

/** Whoever signs in next would miss the files of these orders, and pay for the same pictures again. */
export function openOrdersWarning(): Message {
  const accounts = storageKeys(openOrdersStorageKey)
    .map((key) => asPlainObject(readStoredJson(key)))
    .filter(({ at }) => isWithin(TOLD_FOR_MS, Number(at)))
    .map(({ name, count }) => `${name} 还有 ${count} 个任务`);
  const text = `${accounts.join('、')}在生成或待保存，对应账号重新登录后才能保存到本机`;
  return { text: accounts.length > 0 ? text : '', tone: 'warning' };
}
