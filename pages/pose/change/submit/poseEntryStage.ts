import { POSE_FAILURE_STATUSES, POSE_SUCCESS_STATUSES } from '../../../../contracts/pose/PoseTask';
import { REPEATING, type RequestStage } from '../../../tasks/records/requestStage';
import type { PosePendingEntry } from './posePendingJournal';

export interface PoseTaskFacts {
  /** The last known status of the entry's task, or `saving`. */
  status?: string;
  isSaved?: boolean;
}

const UNACCEPTED: Record<Exclude<PosePendingEntry['status'], 'accepted'>, RequestStage> = {
  submit_unknown: 'unanswered',
  missing: 'missing',
  quote_changed: 'failed',
};

/** How far a journalled pose change has come. The journal knows of its task only that there is one. */
export function poseEntryStage(
  { status: submission }: Pick<PosePendingEntry, 'status'>,
  { status, isSaved }: PoseTaskFacts = {},
): RequestStage {
  if (submission !== 'accepted') return UNACCEPTED[submission];
  if (isSaved) return 'saved';
  if (POSE_SUCCESS_STATUSES.has(status)) return 'unsaved';
  if (status === 'saving') return 'saving';
  if (POSE_FAILURE_STATUSES.has(status)) return 'failed';
  return status === 'submission_unknown' ? 'review' : 'running';
}

/** What ordering the same picture again would do. `statuses` are by task id. */
export const repeatingOfEntry = (entry: PosePendingEntry, statuses: ReadonlyMap<string, string>) =>
  REPEATING[poseEntryStage(entry, { status: statuses.get(entry.mainTaskId ?? '') })];
