import { loadLegacyPending } from '../../tasks/pose-receipts/legacyJournal';
import { findPoseTerminalReceipt } from '../../tasks/pose-receipts/poseTerminalReceipts';
import type { GenerationTask } from '../../tasks/records/GenerationTask';

/**
 * The pose and outfit runner saves what its journal holds, and a pose that has a receipt; an unreadable journal may hold
 * anything. The agent's runs save their pictures themselves too.
 */
export function isLeftToRunner(task: GenerationTask): boolean {
  const { id, page, businessMode, details } = task;
  if (details?.agentRunId) return true;
  if (page !== 'pose_generation' && page !== 'outfit_batch') return false;
  if (findPoseTerminalReceipt(task)) return true;
  try {
    return loadLegacyPending(businessMode, undefined, page).some((entry) => entry.id === id);
  } catch {
    return true;
  }
}
