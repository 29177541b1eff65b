import type { PoseCapabilities } from '../../../../contracts/pose/poseRequests';
import { currentAccountScope } from '../../../base/accountScope';
import { orderOfMost } from '../../../forms/batch/lastPress';
import { defaultChoices } from './defaultChoices';
import type { PoseState } from './PoseState';
import { frozenPlan, type OrderedPoses, orderedPoses, photoAddresses, planPictures } from './poseDraft';

/**
 * Whether pictures of these photos that an earlier sign-in ordered have come since this one began: who chooses them
 * again a moment later still thinks of the order as unfinished.
 */
function haveJustCome({ journal, savedTasks }: PoseState, photos: ReadonlySet<string>): boolean {
  const { since } = currentAccountScope();
  return journal.some(
    ({ photoAddress = '', sentAt = 0, mainTaskId = '' }) =>
      photos.has(photoAddress) && sentAt < since && (savedTasks[mainTaskId]?.savedAt ?? 0) >= since,
  );
}

/** The form's choices with the settings of an order, as far as they are still offered. */
export function choicesOf(capabilities: PoseCapabilities, order: OrderedPoses) {
  // The form has these two as one option.
  const { sizeTier, generationMode, ...choices } = order;
  return { ...choices, ...defaultChoices(capabilities, order) };
}

/** What `orderToRestore` and `settingsOffer` compare. Undefined while the form can't take over other settings. */
export function unfinishedPoses(state: PoseState) {
  const { capabilities, mode, plan, presses, ownPresses, restored, isInUse } = state;
  if (mode !== 'image' || !capabilities || frozenPlan(state)) return undefined;

  const asOffered = (order: OrderedPoses) => orderedPoses({ ...state, ...choicesOf(capabilities, order) });

  const countWith = (order: OrderedPoses) => planPictures(state, order).existing;

  /** How most of the photos were last ordered. */
  function earlierOrder(): { order?: OrderedPoses; isComplete?: boolean } {
    const photos = photoAddresses(state);
    const orders = presses.flatMap((press) => {
      const shown = photos.filter((photo) => press.keys.includes(photo));
      if (shown.length === 0) return [];
      const order = asOffered(press);
      const { note, missing } = planPictures(state, order, shown);
      // Of its own orders, the form offers only those that have failed in part.
      if (ownPresses.includes(press.at) && missing === 0) return [];
      const isMade = note !== '' && !haveJustCome(state, new Set(shown));
      return { order, isComplete: press.isComplete || isMade, shown, missing };
    });
    const last = orderOfMost(
      orders,
      ({ order, isComplete }) => !isComplete && countWith(order) > 0,
      ({ missing }) => missing > 0,
    );
    return last ?? {};
  }

  return {
    first: orderedPoses({ ...state, ...defaultChoices(capabilities, plan), selection: [] }),
    settings: orderedPoses(state),
    ...earlierOrder(),
    restored,
    isInUse,
    countWith,
  };
}
