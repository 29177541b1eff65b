import type { PoseChangeDraft } from '../../../../contracts/pose/buildPoseSubmitBody';
import { asArray, isPlainObject } from '../../../../contracts/values/records';
import { readStoredJson } from '../../../base/readStoredJson';
import { writeIfRoom } from '../../../base/writeIfRoom';
import { fileAddress } from '../../../tasks/records/requestKey';
import type { PoseFolderSettings } from '../submit/poseFolderBatch';
import { poseSourceKey, poseSourceOfKey } from '../submit/poseSources';
import type { PoseState } from './PoseState';
import { planPoses } from './poseDraft';

/**
 * How the poses of a photo were last ordered. After a restart the form is new, and with its first settings every
 * picture of an unfinished order would be another one, and be paid for again.
 */
export interface PosePress extends PoseFolderSettings {
  /** Its `fileAddress`. */
  photo: string;
  customerAssetId: string;
  selection: readonly string[];
}

const MOST_PRESSES = 5;

const keyOf = (accountScope: string): string => `pose:presses:${accountScope}`;

const isPress = (press: unknown): press is PosePress =>
  isPlainObject(press) && typeof press.photo === 'string' && Array.isArray(press.selection);

/** One for each photo, the last one first. */
const readPresses = (accountScope: string): PosePress[] =>
  asArray(readStoredJson(keyOf(accountScope))).filter(isPress);

/** Call before anything is sent. */
export function rememberPosePress(
  accountScope: string,
  photo: File,
  draft: PoseChangeDraft & PoseFolderSettings,
): void {
  const { modelId, sizeTier, generationMode, aspectRatio, customerAssetId, poseSources = [] } = draft;
  const settings = { modelId, sizeTier, generationMode, aspectRatio, customerAssetId };
  const selection = poseSources.map(poseSourceKey);
  const press: PosePress = { ...settings, selection, photo: fileAddress(photo) };
  const others = readPresses(accountScope).filter((other) => other.photo !== press.photo);
  writeIfRoom(keyOf(accountScope), JSON.stringify([press, ...others].slice(0, MOST_PRESSES)));
}

/** The photo's last order, if some of its pictures exist or are being made, but not all. */
export function unfinishedPosePress(
  state: PoseState,
  accountScope: string,
  photo: File,
): PosePress | undefined {
  const address = fileAddress(photo);
  const press = readPresses(accountScope).find((other) => other.photo === address);
  if (!press) return undefined;
  const poseSources = press.selection.map(poseSourceOfKey);
  const { isBegun, isAnew } = planPoses(state, { ...press, mode: 'image', count: 1, poseSources });
  return isBegun && !isAnew ? press : undefined;
}
