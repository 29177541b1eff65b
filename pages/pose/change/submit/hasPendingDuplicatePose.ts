import type { PoseChangeDraft } from '../../../../contracts/pose/buildPoseSubmitBody';
import { isQueuedPoseTaskId } from '../../../../contracts/pose/PoseTask';
import { REPEATING } from '../../../tasks/records/requestStage';
import { poseEntryStage } from './poseEntryStage';
import { haveSameSettings, settingsOfRequest } from './poseFolderBatch';
import type { PosePendingEntry } from './posePendingJournal';
import { poseSourceKey } from './poseSources';

export const DUPLICATE_REFUSAL = '原任务正在处理或待人工核查，请勿重复生成；可选择其他图片或姿势';

/** Whether the request has the draft's photo and settings. */
export const hasSameSettings = (body: PoseChangeDraft, draft: PoseChangeDraft): boolean =>
  body.mode === draft.mode &&
  body.customerAssetId === draft.customerAssetId &&
  haveSameSettings(settingsOfRequest(draft), body);

function isInFlight(entry: PosePendingEntry, statuses: ReadonlyMap<string, string>) {
  const { body, mainTaskId = '' } = entry;
  const stage = poseEntryStage(entry, { status: statuses.get(mainTaskId) });
  if (stage !== 'review' && REPEATING[stage] !== 'wait') return false;
  // Repeating a text or a draw while it runs is a fair wish, unless its admission may come under review. Once it is made,
  // who can't find its file would pay for it again.
  const isOpen = stage === 'unanswered' || stage === 'saving';
  return isOpen || body.mode === 'image' || isQueuedPoseTaskId(mainTaskId);
}

/** Whether an unfinished request has the same photo, settings and pose. `statuses` are by task id. */
export function hasPendingDuplicatePose(
  entries: readonly PosePendingEntry[],
  draft: PoseChangeDraft,
  statuses: ReadonlyMap<string, string> = new Map(),
): boolean {
  const keys = draft.poseSources?.map(poseSourceKey) ?? [];
  // A draw gets its poses only when it is sent.
  const isUnsavedDraw = ({ mainTaskId = '' }: PosePendingEntry) =>
    draft.mode === 'smart' && statuses.get(mainTaskId) === 'saving';
  const hasSamePose = ({ textPrompt, poseSources = [] }: PoseChangeDraft) =>
    draft.mode === 'text'
      ? textPrompt === draft.textPrompt
      : poseSources.some((source) => keys.includes(poseSourceKey(source)));
  return entries.some(
    (entry) =>
      isInFlight(entry, statuses) &&
      hasSameSettings(entry.body, draft) &&
      (hasSamePose(entry.body) || isUnsavedDraw(entry)),
  );
}
