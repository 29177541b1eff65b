import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { MANNEQUIN_REQUEST_ID_PATTERN } from '../../../contracts/pose/mannequinReceipts';
import { isNonBlankText } from '../../../contracts/values/fieldText';
import { asArray, asPlainObject } from '../../../contracts/values/records';
import { currentAccountScope } from '../../base/accountScope';
import { createJournal } from '../../base/createJournal';
import { readStoredJson } from '../../base/readStoredJson';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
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

const mannequinKey = (accountScope: string) => `pose:mannequin:${accountScope}` as const;

const journal = createJournal<MannequinPreparation>({
  key: ({ accountScope }) => mannequinKey(accountScope),
  idOf: ({ clientRequestId }) => clientRequestId,
  validate: isEntry,
  limit: { characters: 400_000 },
  messages: {
    unreadable: '本地姿势记录读取失败，请联系客服',
    full: '待处理的姿势过多，请先处理已上传的姿势',
    notSaved: '本地姿势记录无法保存，请清理存储空间后重试',
    accountSwitched: '账号已切换',
  },
});

/** One damaged entry must not block all photos: preparing is free, and the service keeps what was confirmed. */
function dropDamagedEntries(accountScope: string): void {
  const key = mannequinKey(accountScope);
  const text = surroundings.storage.getItem(key);
  if (text === null || /^\[[\d,]+\]$/.test(text)) return;
  const entries = asArray(readStoredJson(key)).filter(isEntry);
  const sound = JSON.stringify(entries);
  if (sound !== text) writeIfRoom(key, sound);
}

/** An account's unfinished conversions, and the archive of those that ended without one. */
export function openMannequinJournal(accountScope: string, onChange?: () => void) {
  const scope = currentAccountScope();
  const archiveKey = `${mannequinKey(accountScope)}:archive`;
  dropDamagedEntries(accountScope);

  function readAll(): readonly MannequinPreparation[] {
    try {
      return journal.read(scope);
    } catch {
      return [];
    }
  }

  function remove(clientRequestId: string): void {
    journal.remove([clientRequestId], scope);
    onChange?.();
  }

  function readArchived(): ArchivedPreparation[] {
    const list = readStoredJson(archiveKey) ?? [];
    if (!Array.isArray(list) || !list.every(isArchived)) throw new UserRefusal('人偶归档记录无效');
    return list;
  }

  return {
    readAll,
    readArchived,
    find: (clientRequestId: string) => readAll().find((entry) => entry.clientRequestId === clientRequestId),
    write(entry: MannequinPreparation): void {
      journal.put(entry, scope);
      onChange?.();
    },
    remove,
    archive(record: ArchivedPreparation): void {
      const { clientRequestId } = record.entry;
      const archived = readArchived();
      if (!archived.some(({ entry }) => entry.clientRequestId === clientRequestId)) {
        writeIfRoom(archiveKey, JSON.stringify([...archived, record].slice(-ARCHIVE_LIMIT)));
      }
      remove(clientRequestId);
    },
  };
}
