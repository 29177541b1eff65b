import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { MANNEQUIN_REQUEST_ID_PATTERN } from '../../../contracts/pose/mannequinReceipts';
import { isNonBlankText } from '../../../contracts/values/fieldText';
import { asPlainObject } from '../../../contracts/values/records';
import { writeJournal } from '../../base/storageReserve';
import type { PageStorage } from '../../base/surroundings';
import { isWritten } from '../../base/writeVerified';
import type { MannequinPreparation } from './MannequinPreparation';

const ARCHIVE_REASONS = ['already_available', 'reference_removed', 'reference_unavailable'] as const;
export type MannequinArchiveReason = (typeof ARCHIVE_REASONS)[number];

interface ArchivedPreparation {
  entry: MannequinPreparation;
  reason: MannequinArchiveReason;
  archivedAt: number;
}

/** Archived entries were never charged, so the oldest can go. */
const ARCHIVE_LIMIT = 200;

export const isMannequinRequestId = (value: unknown): value is string =>
  typeof value === 'string' && MANNEQUIN_REQUEST_ID_PATTERN.test(value);

function isEntry(value: unknown): value is MannequinPreparation {
  const { clientRequestId, referenceAssetId, phase } = asPlainObject(value);
  const isKnownPhase = phase === 'preparing' || phase === 'prepared' || phase === 'confirming';
  return isMannequinRequestId(clientRequestId) && isNonBlankText(referenceAssetId) && isKnownPhase;
}

function isArchived(value: unknown): value is ArchivedPreparation {
  const { entry, reason, archivedAt } = asPlainObject(value);
  return (
    isMannequinRequestId(asPlainObject(entry).clientRequestId) &&
    ARCHIVE_REASONS.some((known) => known === reason) &&
    Number.isFinite(archivedAt)
  );
}

/** The stored list of an account's unfinished conversions, and its archive. Every write is read back. */
export function openMannequinJournal(accountScope: string, storage: PageStorage, onChange?: () => void) {
  const key = `pose:mannequin:${accountScope}`;
  const archiveKey = `${key}:archive`;

  function readList(listKey: string): unknown[] | null {
    try {
      const list: unknown = JSON.parse(storage.getItem(listKey) ?? '[]');
      return Array.isArray(list) ? list : null;
    } catch {
      return null;
    }
  }

  function writeList(listKey: string, list: readonly unknown[]): void {
    const addsRequest = listKey === key && list.length > readAll().length;
    if (list.length === 0) storage.removeItem(listKey);
    else if (!writeJournal(addsRequest, () => isWritten(listKey, JSON.stringify(list), storage), storage)) {
      throw new UserRefusal('本地姿势记录无法保存，请清理存储空间后重试');
    }
  }

  const readAll = () => (readList(key) ?? []).filter(isEntry);

  function replace(clientRequestId: string, ...entries: MannequinPreparation[]): void {
    writeList(key, [...readAll().filter((entry) => entry.clientRequestId !== clientRequestId), ...entries]);
    onChange?.();
  }

  function readArchived(): ArchivedPreparation[] {
    const list = readList(archiveKey);
    if (!list?.every(isArchived)) throw new UserRefusal('人偶归档记录无效');
    return list;
  }

  return {
    readAll,
    readArchived,
    find: (clientRequestId: string) => readAll().find((entry) => entry.clientRequestId === clientRequestId),
    write: (entry: MannequinPreparation) => replace(entry.clientRequestId, entry),
    remove: (clientRequestId: string) => replace(clientRequestId),
    archive(record: ArchivedPreparation): void {
      const { clientRequestId } = record.entry;
      const archived = readArchived();
      if (!archived.some(({ entry }) => entry.clientRequestId === clientRequestId)) {
        writeList(archiveKey, [...archived, record].slice(-ARCHIVE_LIMIT));
      }
      replace(clientRequestId);
    },
  };
}
