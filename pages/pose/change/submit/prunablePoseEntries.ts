import { type PoseTaskFacts, poseEntryStage } from './poseEntryStage';
import type { PoseFolderBatch } from './poseFolderBatch';
import { type PosePendingEntry, requestIdOf } from './posePendingJournal';

const ALWAYS_KEPT = 200;
/** Of those that an unfinished order needs. */
const MOST_NEEDED = 1_000;

/**
 * The old entries that nothing is left to do for. Entries of the stored folder plan always stay, because a job
 * without one may be sent again.
 */
export function prunablePoseEntries(
  entries: readonly PosePendingEntry[],
  plan: PoseFolderBatch | null,
  factsOf: (mainTaskId: string) => PoseTaskFacts,
  /** An order that goes on has to know what it has made. */
  isNeeded: (entry: PosePendingEntry) => boolean,
): PosePendingEntry[] {
  const old = entries.slice(0, -ALWAYS_KEPT);
  if (old.length === 0) return old;
  const recent = new Set(entries.slice(-MOST_NEEDED));
  const planned = new Set(plan?.jobs.map(({ clientRequestId }) => clientRequestId));
  const isPlanned = (entry: PosePendingEntry) =>
    entry.batchId === plan?.batchId || planned.has(requestIdOf(entry));
  return old
    .filter((entry) => !plan || !isPlanned(entry))
    .filter((entry) =>
      ['saved', 'failed', 'missing'].includes(poseEntryStage(entry, factsOf(entry.mainTaskId ?? ''))),
    )
    .filter((entry) => !recent.has(entry) || !isNeeded(entry));
}
