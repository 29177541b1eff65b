import type { PoseChangeDraft } from '../../../../contracts/pose/buildPoseSubmitBody';
import {
  isQueuedPoseTaskId,
  POSE_FAILURE_STATUSES,
  POSE_SUCCESS_STATUSES,
} from '../../../../contracts/pose/PoseTask';
import type { PosePendingEntry } from './posePendingJournal';
import { poseSourceKey } from './poseSources';

const SETTINGS = ['mode', 'customerAssetId', 'modelId', 'sizeTier', 'generationMode', 'aspectRatio'] as const;

function isInFlight(
  { status, body, mainTaskId = '' }: PosePendingEntry,
  statuses: ReadonlyMap<string, string>,
) {
  if (status !== 'accepted') return status === 'submit_unknown';
  const known = statuses.get(mainTaskId);
  const isFinished = POSE_SUCCESS_STATUSES.has(known) || POSE_FAILURE_STATUSES.has(known);
  // Repeating a text or a draw while it runs is a fair wish, unless its admission may come under review.
  return !isFinished && (body.mode === 'image' || isQueuedPoseTaskId(mainTaskId));
}

/** Whether an unfinished request has the same photo, settings and pose. `statuses` are by task id. */
export function hasPendingDuplicatePose(
  entries: readonly PosePendingEntry[],
  draft: PoseChangeDraft,
  statuses: ReadonlyMap<string, string> = new Map(),
): boolean {
  const keys = draft.poseSources?.map(poseSourceKey) ?? [];
  const hasSamePose = ({ textPrompt, poseSources = [] }: PoseChangeDraft) =>
    draft.mode === 'text'
      ? textPrompt === draft.textPrompt
      : poseSources.some((source) => keys.includes(poseSourceKey(source)));
  return entries.some(
    (entry) =>
      isInFlight(entry, statuses) &&
      SETTINGS.every((name) => entry.body[name] === draft[name]) &&
      hasSamePose(entry.body),
  );
}
