/*
 * Turns the end of a pose request, or a stage of its save, into a stored receipt and then frees
 * the journal entry that the receipt replaces. The receipt is built from the record with the
 * outcome laid over it. Only after it is written are the held reply dropped, the journal entry
 * released and the list told. A failed receipt write is thrown to the caller, while a failed
 * release only gives a warning.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { LegacyPendingRequest } from '../../tasks/pose-receipts/legacyJournal';
import type { PoseTerminalReceipt } from '../../tasks/pose-receipts/PoseTerminalReceipt';
import {
  findPoseTerminalReceipt,
  isPosePictureUnsaved,
  isPoseReceiptSettled,
  markPoseTerminalFileState,
  overlayPoseTerminalReceipt,
  type SavedFileState,
  writePoseTerminalReceipt,
} from '../../tasks/pose-receipts/poseTerminalReceipts';
import type { RunnerContext } from './RunnerContext';

/**
 * Its own class lets `queryLegacyTask` tell a failed local write from a failed query, and so leave
 * the stored status alone.
 */
export class TerminalRecordSaveError extends UserRefusal {
  constructor(cause: unknown) {
    super('本地终态记录暂无法保存；原任务和服务端回执已保留，稍后仅重试本地记录', { cause });
  }
}

export type PoseOutcome = Pick<PoseTerminalReceipt, 'phase' | 'message'> & Partial<PoseTerminalReceipt>;

export const RESULT_READY = { phase: 'result_ready', message: '原结果已取得，等待保存到原目录' } as const;

/**
 * The outcome is spread after the defaults, so whatever it names wins, even when its value is
 * undefined. `originalTask` comes last and can't be replaced by it.
 */
const poseReceiptFromRecord = (record: LegacyPendingRequest, outcome: PoseOutcome) => ({
  accountScope: record.storageAccountScope ?? '',
  businessMode: record.businessMode,
  id: record.id,
  taskId: record.taskId ?? '',
  selectedClientModel: record.selectedClientModel,
  generationBatchId: record.generationBatchId,
  chargedPoints: record.chargedPoints,
  originalOutputDir: record.details.poseLegacyOriginalOutputDir || record.outputDir,
  savedOutputDir: record.outputDir,
  serverStatus: record.taskId ? record.details.legacyLastConfirmedStatus || '2' : 'local',
  resultUrls: [],
  savedPaths: [],
  previewImages: [],
  ...outcome,
  originalTask: record,
});

/**
 * Removes a request whose picture is saved, or that will have none. False when storage keeps the entry: the receipt
 * counts all the same, and a later pass removes it.
 */
export function releasePoseJournalEntry({ list }: RunnerContext, id: string): boolean {
  // True doesn't mean that something was removed: a missing entry, a missing receipt or a picture
  // still to be saved also gives true. Only a throw gives false.
  try {
    const entry = list.find(id);
    const receipt = entry && findPoseTerminalReceipt(entry);
    if (receipt?.version === 2 && !isPosePictureUnsaved(receipt)) list.remove([id]);
    return true;
  } catch {
    return false;
  }
}

/** Stores how a pose request ended, also when its account has signed out meanwhile. */
export async function writePoseOutcome(
  run: RunnerContext,
  record: LegacyPendingRequest,
  outcome: PoseOutcome,
  file?: SavedFileState,
): Promise<{ receipt: PoseTerminalReceipt; isReleased: boolean }> {
  const receipt = await writePoseTerminalReceipt(poseReceiptFromRecord(record, outcome)).catch((cause) => {
    throw new TerminalRecordSaveError(cause);
  });
  if (file) markPoseTerminalFileState(receipt, file);
  // Dropped only once the receipt is stored. If that write fails, the held reply remains and the
  // next step can apply it without another query.
  run.heldReplies.delete(record.id);
  if (isPoseReceiptSettled(receipt)) run.forget(record.id);
  // With the account gone, the receipt is kept, but its journal, list and messages are left
  // untouched.
  if (!run.list.isCurrent) return { receipt, isReleased: false };
  const isReleased = releasePoseJournalEntry(run, record.id);
  run.list.mirror(record);
  run.report(overlayPoseTerminalReceipt(record), receipt.phase);
  if (!isReleased) run.outlets.show('终态已保留，但本地任务空间暂未释放；请检查磁盘空间', 'warning');
  return { receipt, isReleased };
}
