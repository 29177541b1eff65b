import { surroundings } from '../../../base/surroundings';
import { readPresses, type StoredPress, writePresses } from '../../../forms/batch/lastPress';
import { haveSameSettings } from '../submit/poseFolderBatch';
import { type PosePendingEntry, poseOf } from '../submit/posePendingJournal';
import type { PoseContext } from './createPoseContext';
import type { PoseState } from './PoseState';
import { type OrderedPoses, orderedPoses, photoAddresses, poseRequests } from './poseDraft';

/**
 * How photos were last ordered; the keys are their addresses. After a restart the form is new, and with its first
 * settings every picture of an earlier order would be another one, and be paid for again.
 */
export interface PosePress extends OrderedPoses, StoredPress {}

const keyOf = (accountScope: string) => `pose:presses:${accountScope}` as const;

export const readPosePresses = (accountScope: string): PosePress[] => readPresses(keyOf(accountScope));

/** Whether the press has asked for the picture of the request. */
export const isOfPress = (press: PosePress, entry: PosePendingEntry): boolean =>
  press.keys.includes(entry.photoAddress ?? '') &&
  haveSameSettings(press, entry.body) &&
  press.selection.includes(poseOf(entry));

/** Call at each press, before anything is sent, with the form that it orders. */
export function rememberPosePress({ accountScope, get, set }: PoseContext, form: PoseState): void {
  const keys = photoAddresses(form);
  const anew = new Set(keys);
  const earlier = get().presses.map((press) => {
    const left = press.keys.filter((photo) => !anew.has(photo));
    const requests = poseRequests(get(), left, press);
    const isMade = requests.every(({ repeating }) => repeating === 'made' || repeating === 'held');
    // The journal forgets the requests of complete orders.
    return { ...press, keys: left, isComplete: press.isComplete || isMade };
  });
  const press = { at: surroundings.now(), keys, isComplete: false, ...orderedPoses(form) };
  set({
    presses: writePresses(keyOf(accountScope), [press, ...earlier]),
    ownPresses: [...get().ownPresses, press.at],
  });
}
