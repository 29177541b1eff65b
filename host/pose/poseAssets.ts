/*
 * Uploads photos for a pose and downloads its pictures, checking what the page sent before a
 * request goes out. An upload is one authorised post. A download first obtains an address with the
 * login, then reads that address without it and within the photo size limit. Templates take the
 * mannequin route, so the checks made there apply to them as well.
 */
import {
  isPoseId,
  isPosePhotoSize,
  POSE_PHOTO_MAX_BYTES,
  type PoseUploadReceipt,
  poseAssetTypes,
} from '../../contracts/pose/poseAssets';
import { isPoseResultUrl } from '../../contracts/pose/poseReceipts';
import { asPlainObject } from '../../contracts/values/records';
import { downloadPoseMannequin } from './downloadPoseMannequin';
import {
  discardReply,
  fetchAccess,
  get,
  type PoseTransferContext,
  readBoundedBody,
  readSmallJson,
  withoutEnvelope,
} from './poseTransfer';

/** Posts a private photo as raw bytes. The page checks the receipt against its file. */
export async function uploadPoseAsset(
  payload: unknown,
  context: PoseTransferContext,
): Promise<PoseUploadReceipt> {
  const { kind, filename, mime, bytes } = asPlainObject(payload);
  const isKind = kind === 'customer' || kind === 'reference' || kind === 'depth';
  const isPhoto = bytes instanceof Uint8Array && isPosePhotoSize(bytes.length);
  // The tests run left to right, so `poseAssetTypes` is asked only once the kind is known to be
  // one of the three.
  if (!isKind || !isPhoto || typeof filename !== 'string' || !poseAssetTypes(kind).includes(String(mime))) {
    throw new Error('POSE_ASSET_INVALID');
  }
  context.assertCurrent();
  const query = new URLSearchParams({ kind, filename });
  const reply = await context.fetch(`${context.baseUrl}/client/pose/assets?${query}`, {
    method: 'POST',
    headers: { authorization: `Bearer ${context.accessToken}`, 'content-type': String(mime) },
    body: bytes,
    redirect: 'error',
    signal: context.signal,
  });
  // A 401 gets its own code, which tells a refused login apart from other failures.
  if (!reply.ok)
    return discardReply(reply, reply.status === 401 ? 'POSE_LOGIN_REFUSED' : 'POSE_UPLOAD_FAILED');
  // A body that is no JSON record arrives as an empty object, so the receipt's fields are not
  // assured here.
  return withoutEnvelope(await readSmallJson(reply, 'POSE_ASSET')) as unknown as PoseUploadReceipt;
}

export async function downloadPoseAsset(payload: unknown, context: PoseTransferContext): Promise<Uint8Array> {
  const { assetId } = asPlainObject(payload);
  // The id goes into the path as it is, so this check has to come first.
  if (!isPoseId(assetId)) throw new Error('POSE_ASSET_ID_INVALID');
  const { access } = await fetchAccess(`/client/pose/assets/${assetId}/access`, context, 'POSE_ASSET');
  if (!isPoseResultUrl(access.url)) throw new Error('POSE_ASSET_ACCESS_INVALID');
  return readBoundedBody(await get(access.url, context), POSE_PHOTO_MAX_BYTES, 'POSE_ASSET');
}

/** The only picture of a template that the service grants access to is its mannequin. */
export const downloadPoseTemplate = (payload: unknown, context: PoseTransferContext): Promise<Uint8Array> =>
  downloadPoseMannequin({ source: 'template', templateId: asPlainObject(payload).templateId }, context);
