import type { PoseCapabilities } from '../../../../contracts/pose/poseRequests';
import { isSameJson } from '../../../../contracts/values/records';
import { currentAccountScope } from '../../../base/accountScope';
import { isOfHalf, orderOfMost } from '../../../forms/batch/lastPress';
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

  /** How most of the photos were last ordered, in one press or in several. */
  function earlierOrder(): { order?: OrderedPoses; isComplete?: boolean; isOfHalf?: boolean } {
    const photos = photoAddresses(state);
    const offered = presses.map((press) => ({ ...press, order: asOffered(press) }));
    const orders = offered.flatMap(({ at, keys, order, isComplete }) => {
      if (!photos.some((photo) => keys.includes(photo))) return [];
      const ordered = new Set(
        offered.filter((other) => isSameJson(other.order, order)).flatMap((other) => other.keys),
      );
      const shown = photos.filter((photo) => ordered.has(photo));
      const { note, missing } = planPictures(state, order, shown);
      // Of its own orders, the form offers only those that have failed in part.
      if (ownPresses.includes(at) && missing === 0) return [];
      const isMade = note !== '' && !haveJustCome(state, new Set(shown));
      return { order, isComplete: isComplete || isMade, shown, isOfHalf: isOfHalf(shown, photos) };
    });
    return orderOfMost(orders, ({ order, isComplete }) => !isComplete && countWith(order) > 0) ?? {};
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
