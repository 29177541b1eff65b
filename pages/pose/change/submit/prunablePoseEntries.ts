import type { PosePendingEntry } from './posePendingJournal';

const ALWAYS_KEPT = 200;

/**
 * The old entries that nothing is left to do for. Entries of the stored folder plan always stay, because a job
 * without one may be sent again.
 */
export function prunablePoseEntries(
  entries: readonly PosePendingEntry[],
  planBatchId: string | undefined,
  isSavedOrFailed: (mainTaskId: string) => boolean,
): PosePendingEntry[] {
  return entries
    .slice(0, -ALWAYS_KEPT)
    .filter(({ batchId }) => !planBatchId || batchId !== planBatchId)
    .filter(
      ({ status, mainTaskId }) => status === 'quote_changed' || (mainTaskId && isSavedOrFailed(mainTaskId)),
    );
}
