import { POSE_REQUEST_ID_PATTERN } from '../../../../contracts/pose/buildPoseSubmitBody';
import { isNonBlankText } from '../../../../contracts/values/fieldText';
import { asPlainObject } from '../../../../contracts/values/records';
import { readStoredJson } from '../../../base/readStoredJson';

/** A depth confirmation that an earlier version of the client left pending. Its photo must not be deleted. */
export function readPoseReferenceConfirmation(accountScope: string): { referenceAssetId: string } | null {
  const stored = asPlainObject(readStoredJson(`pose:reference-confirm:${accountScope}`));
  const { clientRequestId, referenceAssetId, depthAssetId } = stored;
  const isValid = POSE_REQUEST_ID_PATTERN.test(String(clientRequestId)) && isNonBlankText(depthAssetId);
  return isValid && isNonBlankText(referenceAssetId) ? { referenceAssetId } : null;
}
