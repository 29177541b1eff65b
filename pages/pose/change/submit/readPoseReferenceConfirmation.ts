import { POSE_REQUEST_ID_PATTERN } from '../../../../contracts/pose/buildPoseSubmitBody';
import { isFilledText } from '../../../../contracts/pose/poseAssets';
import { asPlainObject } from '../../../../contracts/values/records';
import { readStoredJson } from '../../../base/readStoredJson';

/** A depth confirmation that an earlier version of the client left pending. Its photo must not be deleted. */
export function readPoseReferenceConfirmation(accountScope: string): { referenceAssetId: string } | null {
  const stored = asPlainObject(readStoredJson(`pose:reference-confirm:${accountScope}`));
  const { clientRequestId, referenceAssetId, depthAssetId } = stored;
  const isValid = POSE_REQUEST_ID_PATTERN.test(String(clientRequestId)) && isFilledText(depthAssetId);
  return isValid && isFilledText(referenceAssetId) ? { referenceAssetId } : null;
}
