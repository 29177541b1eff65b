import { POSE_TERMINAL_STATUSES } from '../../../../contracts/pose/PoseTask';
import { noMessage } from '../../../ui/Tone';
import { getPoseMannequinRuntime } from '../../mannequin/PoseMannequinRuntime';
import { receiptKey } from '../submit/poseSources';
import { readPoseReferenceConfirmation } from '../submit/readPoseReferenceConfirmation';
import type { PoseContext } from './createPoseContext';
import type { PoseLibrary } from './createPoseLibrary';
import type { PoseState, PoseTaskCard } from './PoseState';
import { knownStatuses } from './poseDraft';

const receiptsOf = ({ readyPoses }: PoseState, assetId: string): string[] =>
  readyPoses.filter((pose) => pose.referenceAssetId === assetId).map(({ receiptId }) => receiptId);

/** Whether the user may be asked to confirm the deletion. Says why not. */
export function mayDeleteUploadedPose({ accountScope, get, say }: PoseContext, assetId: string): boolean {
  const { busy, deletingAssetId, cards, tasks, shownTaskId } = get();
  if (busy || deletingAssetId) return false;
  const receipts = receiptsOf(get(), assetId);
  const statuses = knownStatuses(get(), () => false);
  const isRunning = (taskId: string) => !POSE_TERMINAL_STATUSES.has(statuses.get(taskId));
  const usesIt = ({ source, status, mainTaskId }: PoseTaskCard) =>
    receipts.includes(source?.conditionReceiptId ?? '') &&
    (mainTaskId ? isRunning(mainTaskId) : ['quoting', 'submitting', 'submit_unknown'].includes(status));
  const isInUse =
    readPoseReferenceConfirmation(accountScope)?.referenceAssetId === assetId ||
    (tasks[shownTaskId] !== undefined && isRunning(shownTaskId)) ||
    cards.some(usesIt);
  if (isInUse) say('这张姿势图仍被处理中任务使用，请等任务结束后再删除。');
  return !isInUse;
}

export async function deleteUploadedPose(
  context: PoseContext,
  library: PoseLibrary,
  assetId: string,
): Promise<void> {
  const { api, get, set } = context;
  if (!context.isCurrent() || !mayDeleteUploadedPose(context, assetId)) return;
  const { controller } = getPoseMannequinRuntime(api);
  set({ deletingAssetId: assetId, message: noMessage });
  try {
    await api.deletePoseAsset(assetId);
    const state = get();
    const keys = receiptsOf(state, assetId).map(receiptKey);
    const isOther = (item: { referenceAssetId?: string }) => item.referenceAssetId !== assetId;
    set({
      deletedAssetIds: [...state.deletedAssetIds, assetId],
      uploadedPoses: state.uploadedPoses.filter(isOther),
      readyPoses: state.readyPoses.filter(isOther),
      localUploads: state.localUploads.filter(isOther),
    });
    library.patchDialog({ selection: state.dialog?.selection.filter((key) => !keys.includes(key)) });
    library.commitPoseSelection(state.selection.filter((key) => !keys.includes(key)));
    // A preparation of a deleted photo must not be offered for a paid confirmation.
    for (const entry of controller.readAll())
      if (!isOther(entry)) controller.discardFailed(entry.clientRequestId);
  } catch (error) {
    context.sayFailure(error, '删除失败：');
  } finally {
    set({ deletingAssetId: '' });
  }
}
