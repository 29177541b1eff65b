import { asArray, isPlainObject } from '../../../../contracts/values/records';
import { readStoredJson } from '../../../base/readStoredJson';
import { surroundings } from '../../../base/surroundings';
import { writeIfRoom } from '../../../base/writeIfRoom';
import { MOST_PRESSES, PRESSES_KEPT_MS } from '../../../forms/batch/lastPress';
import { hasSameSettings } from '../submit/hasPendingDuplicatePose';
import type { PoseFolderSettings } from '../submit/poseFolderBatch';
import type { PosePendingEntry } from '../submit/posePendingJournal';
import { poseSourceKey, poseSourceOfKey } from '../submit/poseSources';
import type { PoseContext } from './createPoseContext';
import type { PoseState } from './PoseState';
import { modeDraft, planPoses } from './poseDraft';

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

const draftOf = ({ selection, ...settings }: OrderedPoses, customerAssetId: string) => ({
  ...settings,
  mode: 'image' as const,
  customerAssetId,
  count: selection.length,
  poseSources: selection.map(poseSourceOfKey),
});

/** The id under which the photo was ordered before. */
export const assetIdOf = (journal: readonly PosePendingEntry[], photo: string): string =>
  journal.findLast(({ photoAddress }) => photoAddress === photo)?.body.customerAssetId ?? '';

/** Call at each press for a single photo, before anything is sent. */
export function rememberPosePress({ accountScope, get, set }: PoseContext, photo: string): void {
  const state = get();
  const isUnfinished = (press: PosePress) =>
    !planPoses(state, draftOf(press, assetIdOf(state.journal, press.photo))).note;
  const others = state.presses.filter((press) => press.photo !== photo && isUnfinished(press));
  const press = { at: surroundings.now(), photo, ...orderedPoses(state) };
  const presses = [press, ...others].slice(0, MOST_PRESSES);
  writeIfRoom(keyOf(accountScope), JSON.stringify(presses));
  set({ presses });
}

/** Whether a remembered order has asked for the picture: without the entry, it would be ordered again. */
export const isOfPress = ({ presses }: PoseState, { photoAddress, body }: PosePendingEntry): boolean =>
  presses.some(
    (press) =>
      press.photo === photoAddress &&
      hasSameSettings(body, draftOf(press, body.customerAssetId)) &&
      body.poseSources?.some((source) => press.selection.includes(poseSourceKey(source))),
  );
