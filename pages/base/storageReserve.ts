import { UserRefusal } from '../../contracts/errors/customerMessage';
import { surroundings } from './surroundings';
import { areWritten, isWritten, withRoom } from './writeIfRoom';

/**
 * Room in page storage that is set aside for requests already sent. Their records grow by a task id, result addresses
 * and saved paths, and storage may fill up meanwhile. No request is sent unless the reserve is complete.
 *
 * The keys begin with `orvx`, so the shell copies them: a restore after a crash then has the same room as the writes had.
 */
export const RESERVE_KEYS = Array.from({ length: 40 }, (_, block) => `orvx.storage.reserve:${block}`);
/** All blocks together hold the outcomes of over 200 detail pages. */
const BLOCK = ' '.repeat(20_000);

const completeReserve = (): boolean =>
  areWritten(
    RESERVE_KEYS.filter((key) => surroundings.storage.getItem(key) === null).map((key) => [key, BLOCK]),
  );

/** Completes the reserve. False when storage has no room for it. */
export const holdReserve = (): boolean => withRoom(completeReserve);

/** Call before a paid request is sent. */
export function assertReserve(): void {
  if (!holdReserve())
    throw new UserRefusal('本地存储空间不足，本次未提交；请等待已有任务结束后重试', { reason: 'storage' });
}

/** Runs a write that returns false when it is refused, and releases as much of the reserve as it needs. */
export function writeWithReserve(write: () => boolean): boolean {
  const { storage } = surroundings;
  if (write()) return true;
  const held = RESERVE_KEYS.filter((key) => storage.getItem(key) !== null);
  for (const key of held) {
    storage.removeItem(key);
    if (write()) return true;
  }
  if (withRoom(write)) return true;
  for (const key of held) isWritten(key, BLOCK);
  return false;
}

/** The rule of every journal: a new request needs the complete reserve, and any other change may use it up. */
export const writeJournal = (addsRequest: boolean, write: () => boolean): boolean =>
  addsRequest ? withRoom(() => completeReserve() && write()) : writeWithReserve(write);
