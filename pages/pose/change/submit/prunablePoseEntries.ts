import { type PoseTaskFacts, poseEntryStage } from './poseEntryStage';
import type { PosePendingEntry } from './posePendingJournal';

const ALWAYS_KEPT = 200;

/**
 * The old entries that nothing is left to do for. Entries of the stored folder plan always stay, because a job
 * without one may be sent again.
 */
export const prunablePoseEntries = (
  entries: readonly PosePendingEntry[],
  planBatchId: string | undefined,
  factsOf: (mainTaskId: string) => PoseTaskFacts,
): PosePendingEntry[] =>
  entries
    .slice(0, -ALWAYS_KEPT)
    .filter(({ batchId }) => !planBatchId || batchId !== planBatchId)
    .filter((entry) =>
      ['saved', 'failed', 'missing'].includes(poseEntryStage(entry, factsOf(entry.mainTaskId ?? ''))),
    );
