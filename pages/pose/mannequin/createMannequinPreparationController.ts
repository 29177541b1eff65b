import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { wasNeverSent } from '../../../contracts/errors/unknownOutcome';
import {
  assertMannequinConfirmationReceipt,
  assertMannequinPreparationReceipt,
  type MannequinConfirmationReceipt,
  type MannequinConfirmationRequest,
  type MannequinPreparationReceipt,
} from '../../../contracts/pose/mannequinReceipts';
import { asPlainObject } from '../../../contracts/values/records';
import { surroundings } from '../../base/surroundings';
import {
  MANNEQUIN_PREPARATION_WINDOW_MS,
  type MannequinPreparation,
  posePreparationPhase,
} from './MannequinPreparation';
import { isMannequinRequestId, type MannequinArchiveReason, openMannequinJournal } from './mannequinJournal';

interface ControllerOptions {
  accountScope: string;
  findPreparation(clientRequestId: string): Promise<MannequinPreparationReceipt | null>;
  findConfirmation(confirmationRequestId: string): Promise<MannequinConfirmationReceipt | null>;
  now?: () => number;
  /** Called after every write of the journal. */
  onChange?: () => void;
}

interface Recovered {
  preparation: MannequinPreparationReceipt | null;
  receipt: MannequinConfirmationReceipt | null;
}

export type MannequinPreparationController = ReturnType<typeof createMannequinPreparationController>;

/**
 * Moves journal entries through their phases. An entry becomes `confirming` before its confirmation is sent,
 * and only a receipt or a refusal that is known to be free ends that phase: nothing is confirmed twice.
 */
export function createMannequinPreparationController(options: ControllerOptions) {
  const { accountScope, findPreparation, findConfirmation, now = () => surroundings.now() } = options;
  if (!accountScope.trim()) throw new UserRefusal('未确认当前账号');
  const journal = openMannequinJournal(accountScope, options.onChange);

  function timeRemaining(id: string): number | null {
    const startedAt = journal.find(id)?.startedAt;
    if (typeof startedAt !== 'number' || !Number.isFinite(startedAt) || startedAt < 0) return null;
    // A start in the future means that the clock was set back. The age is then unknown, and counts as too high.
    const age = now() - startedAt;
    return age < 0 ? 0 : Math.max(0, MANNEQUIN_PREPARATION_WINDOW_MS - age);
  }

  const isTimedOut = (id: string) => timeRemaining(id) === 0;

  function acceptPreparation(receipt: MannequinPreparationReceipt): void {
    const entry = journal.find(receipt?.clientRequestId);
    if (!entry) throw new UserRefusal('没有待确认的人偶准备请求');
    assertMannequinPreparationReceipt(receipt, entry.clientRequestId, entry.referenceAssetId);
    if (entry.phase === 'confirming') return;
    journal.write({
      ...entry,
      phase: 'prepared',
      preparationId: receipt.preparationId,
      preparationStatus: receipt.status,
      autoConfirm: entry.autoConfirm ?? entry.phase !== 'prepared',
    });
  }

  function beginConfirmation(id: string, confirmationRequestId: string): MannequinConfirmationRequest {
    const entry = journal.find(id);
    if (
      !entry?.preparationId ||
      entry.confirmationRequestId ||
      !isMannequinRequestId(confirmationRequestId)
    ) {
      throw new UserRefusal('姿势正在处理');
    }
    journal.write({ ...entry, phase: 'confirming', confirmationRequestId, confirmingSince: now() });
    return { clientRequestId: confirmationRequestId, preparationId: entry.preparationId };
  }

  async function recoverConfirmation(entry: MannequinPreparation): Promise<Recovered> {
    const { clientRequestId, confirmationRequestId = '', preparationId = '', referenceAssetId } = entry;
    // The answer may come much later: the computer can sleep meanwhile.
    const askedAt = now();
    const receipt = await findConfirmation(confirmationRequestId);
    if (receipt)
      assertMannequinConfirmationReceipt(receipt, confirmationRequestId, preparationId, referenceAssetId);
    const stored = journal.find(clientRequestId);
    const isUnchanged = stored?.confirmationRequestId === confirmationRequestId;
    if (receipt && isUnchanged) journal.remove(clientRequestId);
    if (!receipt && isUnchanged) recordMissingConfirmation(stored, askedAt);
    return { preparation: null, receipt };
  }

  /** Once it can no longer arrive, the user may confirm again. */
  function recordMissingConfirmation(entry: MannequinPreparation, askedAt: number): void {
    const { confirmingSince = Infinity } = entry;
    // A time in the future means that the clock was set back: the wait restarts.
    if (confirmingSince > askedAt) journal.write({ ...entry, confirmingSince: askedAt });
    else if (askedAt - confirmingSince >= MANNEQUIN_PREPARATION_WINDOW_MS)
      journal.write({ ...prepared(entry), autoConfirm: false });
  }

  const prepared = (entry: MannequinPreparation): MannequinPreparation => ({
    ...entry,
    phase: 'prepared',
    confirmationRequestId: undefined,
    confirmingSince: undefined,
  });

  function archiveReason(entry: MannequinPreparation, ready: readonly string[], uploaded: readonly string[]) {
    if (entry.phase === 'confirming') return null;
    if (ready.includes(entry.referenceAssetId)) return 'already_available';
    if (uploaded.includes(entry.referenceAssetId)) return null;
    const remaining = timeRemaining(entry.clientRequestId);
    if (remaining === null) return 'reference_unavailable';
    return remaining === 0 ? 'reference_removed' : null;
  }

  return {
    readAll: journal.readAll,
    readArchived: journal.readArchived,
    timeRemaining,
    isTimedOut,
    acceptPreparation,
    beginConfirmation,

    beginPreparation(clientRequestId: string, referenceAssetId: string): void {
      if (!isMannequinRequestId(clientRequestId) || !referenceAssetId.trim()) {
        throw new UserRefusal('人偶准备请求无效');
      }
      const isPending = (entry: MannequinPreparation) =>
        entry.clientRequestId === clientRequestId || entry.referenceAssetId === referenceAssetId;
      if (journal.readAll().some(isPending)) throw new UserRefusal('该姿势正在处理');
      journal.write({
        clientRequestId,
        referenceAssetId,
        phase: 'preparing',
        startedAt: now(),
        autoConfirm: true,
      });
    },

    beginAutomaticConfirmation(
      id: string,
      confirmationRequestId: string,
    ): MannequinConfirmationRequest | null {
      const entry = journal.find(id);
      const isAllowed =
        entry?.autoConfirm === true && posePreparationPhase(entry) === 'ready' && !isTimedOut(id);
      return isAllowed ? beginConfirmation(id, confirmationRequestId) : null;
    },

    complete(receipt: MannequinConfirmationReceipt): void {
      const requestId = receipt?.clientRequestId;
      const entry = requestId
        ? journal.readAll().find((each) => each.confirmationRequestId === requestId)
        : null;
      if (!entry?.preparationId) throw new UserRefusal('没有待确认的人偶回执');
      assertMannequinConfirmationReceipt(receipt, requestId, entry.preparationId, entry.referenceAssetId);
      journal.remove(entry.clientRequestId);
    },

    /** When nothing can have been charged, the same preparation may be confirmed again. */
    rejectKnownNoCharge(id: string, error: unknown): boolean {
      const { status, payload } = asPlainObject(error);
      const isEarly = status === 409 && asPlainObject(payload).code === 'PREPARATION_NOT_READY';
      const isFree = isEarly || status === 402 || wasNeverSent(error);
      const entry = journal.find(id);
      if (!isFree || entry?.phase !== 'confirming' || !entry.preparationId) return false;
      journal.write({
        ...prepared(entry),
        ...(isEarly ? { preparationStatus: 'unknown' } : { autoConfirm: false }),
      });
      return true;
    },

    discardFailed(id: string): void {
      if (journal.find(id)?.phase !== 'confirming') journal.remove(id);
    },

    /** Asks the service what became of an entry; null when the journal doesn't hold it. */
    async recover(id: string): Promise<Recovered | null> {
      const before = journal.find(id);
      if (!before) return null;
      if (isAwaitingReceipt(before)) return recoverConfirmation(before);
      const preparation = await findPreparation(id);
      const entry = journal.find(id);
      if (!entry) return null;
      if (isAwaitingReceipt(entry)) return recoverConfirmation(entry);
      if (preparation) acceptPreparation(preparation);
      // It never arrived. Preparing is free, so the photo may be converted anew.
      else if (entry.phase === 'preparing' && !timeRemaining(id)) journal.remove(id);
      return { preparation, receipt: null };
    },

    /** Archives the entries whose photo has a mannequin already, or is gone. */
    reconcileLibrary(
      readyReferenceAssetIds: readonly string[],
      uploadedReferenceAssetIds: readonly string[],
    ) {
      const reports: { clientRequestId: string; reason: MannequinArchiveReason }[] = [];
      for (const entry of journal.readAll()) {
        const reason = archiveReason(entry, readyReferenceAssetIds, uploadedReferenceAssetIds);
        if (!reason) continue;
        journal.archive({ entry, reason, archivedAt: now() });
        reports.push({ clientRequestId: entry.clientRequestId, reason });
      }
      return reports;
    },
  };
}

const isAwaitingReceipt = ({ phase, confirmationRequestId, preparationId }: MannequinPreparation) =>
  phase === 'confirming' && Boolean(confirmationRequestId && preparationId);
