import { UserRefusal } from '../../../../contracts/errors/customerMessage';
import type { PoseSubmitBody } from '../../../../contracts/pose/poseRequests';
import { asPlainObject } from '../../../../contracts/values/records';
import { writeJournal } from '../../../base/storageReserve';
import type { PageStorage } from '../../../base/surroundings';
import { isWritten } from '../../../base/writeVerified';

/** Where a request belongs, besides its body. */
export interface PoseEntryFields {
  batchId?: string;
  batchIndex?: number;
  folderPhotoKey?: string;
  folderPhotoName?: string;
}

export interface PosePendingEntry extends PoseEntryFields {
  /** `submit_unknown` is written before the request leaves: from then on it is only looked up. */
  status: 'submit_unknown' | 'accepted' | 'quote_changed';
  body: PoseSubmitBody;
  mainTaskId?: string;
  queryRoute?: 'v2';
}

export const requestIdOf = (entry: PosePendingEntry): string => entry.body.clientRequestId;

const isEntry = (value: unknown): value is PosePendingEntry =>
  typeof asPlainObject(asPlainObject(value).body).clientRequestId === 'string';

/** Null when the text is no valid journal. A single entry without the wrapper is an older form. */
function parse(text: string | null): readonly PosePendingEntry[] | null {
  if (text === null) return [];
  try {
    const stored = asPlainObject(JSON.parse(text));
    const items = stored.version === 2 ? stored.items : [stored];
    return Array.isArray(items) && items.every(isEntry) ? items : null;
  } catch {
    return null;
  }
}

/** An account's pose-change requests in page storage. Each write is read back; an unreadable list refuses it. */
export function openPosePendingJournal(accountScope: string, storage: PageStorage, onChange?: () => void) {
  const key = `pose:pending:${accountScope}`;
  let cached = { text: null as string | null, entries: parse(null) };

  function read() {
    const text = storage.getItem(key);
    if (text !== cached.text) cached = { text, entries: parse(text) };
    return cached.entries;
  }

  function change(update: (entries: readonly PosePendingEntry[]) => PosePendingEntry[]): void {
    const before = read();
    if (!before) throw new UserRefusal('本地任务记录读取失败，请联系客服');
    const items = update(before);
    const text = items.length > 0 ? JSON.stringify({ version: 2, items }) : null;
    if (text === null) storage.removeItem(key);
    else if (!writeJournal(items.length > before.length, () => isWritten(key, text, storage), storage)) {
      throw new UserRefusal('本地任务记录无法保存，请清理存储空间后重试');
    }
    cached = { text, entries: items };
    onChange?.();
  }

  const readAll = () => read() ?? [];
  return {
    readAll,
    find: (clientRequestId: string) => readAll().find((entry) => requestIdOf(entry) === clientRequestId),
    put(entry: PosePendingEntry): void {
      const isSame = (other: PosePendingEntry) => requestIdOf(other) === requestIdOf(entry);
      change((all) =>
        all.some(isSame) ? all.map((other) => (isSame(other) ? entry : other)) : [...all, entry],
      );
    },
    clear(...clientRequestIds: string[]): void {
      if (clientRequestIds.length === 0) return;
      change((all) => all.filter((entry) => !clientRequestIds.includes(requestIdOf(entry))));
    },
  };
}
