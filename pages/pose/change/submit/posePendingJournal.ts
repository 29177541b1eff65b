import type { PoseSubmitBody } from '../../../../contracts/pose/poseRequests';
import { asPlainObject } from '../../../../contracts/values/records';
import { posePendingKey } from '../../../../contracts/values/storedKeys';
import { currentAccountScope } from '../../../base/accountScope';
import { createJournal } from '../../../base/createJournal';
import { readStoredJson } from '../../../base/readStoredJson';
import { writeIfRoom } from '../../../base/writeIfRoom';
import { poseSourceKey } from './poseSources';

/** Where a request belongs, besides its body. */
export interface PoseEntryFields {
  /** The photo's `fileAddress`. */
  photoAddress?: string;
  batchId?: string;
  batchIndex?: number;
  folderPhotoKey?: string;
  folderPhotoName?: string;
  /** Where its pictures are saved. Entries of earlier versions lack it. */
  outputDir?: string;
}

export interface PosePendingEntry extends PoseEntryFields {
  /**
   * `submit_unknown` is written before the request leaves: from then on it is only looked up. `missing` means that it
   * can't have arrived.
   */
  status: 'submit_unknown' | 'accepted' | 'quote_changed' | 'missing';
  body: PoseSubmitBody;
  /** Since when its outcome has been open. Entries of earlier versions get it at their first lookup. */
  sentAt?: number;
  /** When the service was first found not to know it. */
  missedAt?: number;
  mainTaskId?: string;
  queryRoute?: 'v2';
}

export const requestIdOf = (entry: PosePendingEntry): string => entry.body.clientRequestId;

export const poseOf = ({ body }: PosePendingEntry): string => poseSourceKey(body.poseSources?.[0] ?? {});

const journal = createJournal<PosePendingEntry>({
  key: ({ accountScope }) => posePendingKey(accountScope),
  idOf: requestIdOf,
  validate: (entry) => typeof asPlainObject(asPlainObject(entry).body).clientRequestId === 'string',
  limit: { characters: 2_000_000 },
  messages: {
    unreadable: '本地任务记录读取失败，请联系客服',
    full: '未结束的换姿任务过多，请等待已有任务结束后再提交',
    notSaved: '本地任务记录无法保存，请清理存储空间后重试',
    accountSwitched: '账号已切换',
  },
});

/** Earlier versions stored `{ version, items }`, and the earliest a single entry. The list is shorter, so it fits. */
function unwrapEarlierForm(accountScope: string): void {
  const key = posePendingKey(accountScope);
  const stored = readStoredJson(key);
  if (Array.isArray(stored)) return;
  const { version, items, body } = asPlainObject(stored);
  const entries = version === 2 ? items : body && [stored];
  if (Array.isArray(entries)) writeIfRoom(key, JSON.stringify(entries));
}

/** An account's pose-change requests in page storage. An unreadable list refuses every write. */
export function openPosePendingJournal(accountScope: string, onChange?: () => void) {
  const scope = currentAccountScope();
  unwrapEarlierForm(accountScope);

  /** Throws when the list can't be read. */
  const read = (): readonly PosePendingEntry[] => journal.read(scope);

  function readAll(): readonly PosePendingEntry[] {
    try {
      return read();
    } catch {
      return [];
    }
  }

  return {
    read,
    readAll,
    find: (clientRequestId: string) => readAll().find((entry) => requestIdOf(entry) === clientRequestId),
    put(entry: PosePendingEntry): void {
      journal.put(entry, scope);
      onChange?.();
    },
    endRefused(clientRequestId: string): void {
      journal.endRefused(clientRequestId, scope);
      onChange?.();
    },
    /** The requests for a photo are known by its asset id, which another upload can change. */
    renamePhoto(before: string, customerAssetId: string): void {
      const renamed = (entry: PosePendingEntry) =>
        entry.body.customerAssetId === before
          ? { ...entry, body: { ...entry.body, customerAssetId } }
          : entry;
      journal.write(read().map(renamed), scope);
      onChange?.();
    },
    clear(...clientRequestIds: string[]): void {
      if (clientRequestIds.length === 0) return;
      journal.remove(clientRequestIds, scope);
      onChange?.();
    },
  };
}
