import { POSE_SUCCESS_STATUSES } from '../../../../contracts/pose/PoseTask';
import { asArray, isPlainObject } from '../../../../contracts/values/records';
import { readStoredJson } from '../../../base/readStoredJson';
import { surroundings } from '../../../base/surroundings';
import { writeIfRoom } from '../../../base/writeIfRoom';
import { MOST_PRESSES, PRESSES_KEPT_MS } from '../../../forms/batch/lastPress';
import { haveSameSettings, type PoseFolderSettings } from '../submit/poseFolderBatch';
import type { PosePendingEntry } from '../submit/posePendingJournal';
import { poseSourceKey } from '../submit/poseSources';
import type { PoseContext } from './createPoseContext';
import type { PoseState } from './PoseState';
import { knownStatuses, modeDraft } from './poseDraft';

/** What an order brings back with its photos. */
export interface OrderedPoses extends PoseFolderSettings {
  selection: readonly string[];
}

/**
 * How the poses of a photo were last ordered. After a restart the form is new, and with its first settings every
 * picture of an unfinished order would be another one, and be paid for again.
 */
export interface PosePress extends OrderedPoses {
  at: number;
  /** Its `fileAddress`. */
  photo: string;
}

const keyOf = (accountScope: string) => `pose:presses:${accountScope}` as const;

/** One for each photo, the last one first. */
export const readPosePresses = (accountScope: string): PosePress[] =>
  asArray(readStoredJson(keyOf(accountScope))).filter(
    (press): press is PosePress =>
      isPlainObject(press) &&
      surroundings.now() - Number(press.at) < PRESSES_KEPT_MS &&
      Array.isArray(press.selection),
  );

export function orderedPoses(state: PoseState): OrderedPoses {
  const { modelId, sizeTier, generationMode, aspectRatio } = modeDraft(state);
  return { modelId, sizeTier, generationMode, aspectRatio, selection: state.selection };
}

/** The id under which the photo was ordered before. */
export const assetIdOf = (journal: readonly PosePendingEntry[], photo: string): string =>
  journal.findLast(({ photoAddress }) => photoAddress === photo)?.body.customerAssetId ?? '';

const poseOf = ({ body }: PosePendingEntry): string => poseSourceKey(body.poseSources?.[0] ?? {});

/** Whether the press has asked for the picture of the request. */
export const isOfPress = (press: PosePress, entry: PosePendingEntry): boolean =>
  press.photo === entry.photoAddress &&
  haveSameSettings(press, entry.body) &&
  press.selection.includes(poseOf(entry));

/** Call at each press for a single photo, before anything is sent. */
export function rememberPosePress(
  { accountScope, get, set }: PoseContext,
  photo: string,
  order: OrderedPoses,
): void {
  const state = get();
  const statuses = knownStatuses(state);
  const made = state.journal.filter(({ mainTaskId = '' }) =>
    POSE_SUCCESS_STATUSES.has(statuses.get(mainTaskId)),
  );
  const isMade = (press: PosePress, pose: string) =>
    made.some((entry) => poseOf(entry) === pose && isOfPress(press, entry));
  const unfinished = state.presses.filter(
    (press) => press.photo !== photo && !press.selection.every((pose) => isMade(press, pose)),
  );
  const press = { at: surroundings.now(), photo, ...order };
  const presses = [press, ...unfinished].slice(0, MOST_PRESSES);
  writeIfRoom(keyOf(accountScope), JSON.stringify(presses));
  set({ presses });
}
