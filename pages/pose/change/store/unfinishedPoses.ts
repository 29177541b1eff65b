import type { PoseCapabilities } from '../../../../contracts/pose/poseRequests';
import { currentAccountScope } from '../../../base/accountScope';
import { fileAddress } from '../../../tasks/records/requestKey';
import { poseSourceKey } from '../submit/poseSources';
import { defaultChoices } from './defaultChoices';
import { type OrderedPoses, orderedPoses } from './lastPosePresses';
import type { PoseState } from './PoseState';
import { chosenPoseSources, frozenPlan, isFolderBatch, plannedPictures } from './poseDraft';

/** How the photo of the form, or those of its folder, were last ordered. */
function lastOrder(state: PoseState): OrderedPoses | undefined {
  const { photo, presses, lastPlan, folderPhotos } = state;
  if (!isFolderBatch(state)) {
    const address = photo && fileAddress(photo);
    return presses.find((press) => press.photo === address);
  }
  const ordered = new Set(lastPlan?.photos.map(({ sha256 }) => sha256));
  if (!lastPlan || !folderPhotos.some(({ sha256 }) => ordered.has(sha256))) return undefined;
  return { ...lastPlan, selection: chosenPoseSources({ ...state, plan: lastPlan }).map(poseSourceKey) };
}

/**
 * Whether pictures of the photo that an earlier sign-in ordered have come since this one began: who chooses it again a
 * moment later still thinks of the order as unfinished.
 */
function hasJustCome({ photo, journal, savedTasks }: PoseState): boolean {
  const address = photo && fileAddress(photo);
  const { since } = currentAccountScope();
  return journal.some(
    ({ photoAddress, sentAt = 0, mainTaskId = '' }) =>
      photoAddress === address && sentAt < since && (savedTasks[mainTaskId]?.savedAt ?? 0) >= since,
  );
}

/** The form's choices with the settings of an order, as far as they are still offered. */
export const choicesOf = (capabilities: PoseCapabilities, order: OrderedPoses) => ({
  ...defaultChoices(capabilities, order),
  selection: order.selection,
});

/** What `orderToRestore` and `settingsOffer` compare. Undefined while the form can't take over other settings. */
export function unfinishedPoses(state: PoseState) {
  const { capabilities, mode, plan, restored, isInUse } = state;
  if (mode !== 'image' || !capabilities || frozenPlan(state)) return undefined;
  const withOrder = (order: OrderedPoses) => ({ ...state, ...choicesOf(capabilities, order) });

  function unfinishedOrder(): OrderedPoses | undefined {
    const order = lastOrder(state);
    if (!order) return undefined;
    const { note, missing } = plannedPictures(withOrder(order));
    // Who chooses more poses while the first are being made has nothing to go on with.
    const isComplete = isInUse ? missing === 0 : note !== '' && !hasJustCome(state);
    return isComplete ? undefined : orderedPoses(withOrder(order));
  }

  return {
    first: orderedPoses({ ...state, ...defaultChoices(capabilities, plan), selection: [] }),
    settings: orderedPoses(state),
    order: unfinishedOrder(),
    restored,
    isInUse,
    countWith: (order: OrderedPoses) => plannedPictures(withOrder(order)).existing,
  };
}
