/*
 * Lists pose templates and pictures, uploads and deletes private pictures, and runs the steps that
 * turn a picture into a mannequin. Apart from the upload, the calls go through the given service
 * connection; the upload is handed to the host. Deletion and upload check their receipts before
 * they count as done. Lookups by request id turn a 404 into null, so that a caller can tell an
 * unknown request from a failed lookup.
 */
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { errorText, UserRefusal } from '../../../contracts/errors/customerMessage';
import { LOGIN_EXPIRED_MESSAGE } from '../../../contracts/errors/describeHttpError';
import type {
  MannequinConfirmationReceipt,
  MannequinConfirmationRequest,
  MannequinPreparationReceipt,
  MannequinPreparationRequest,
} from '../../../contracts/pose/mannequinReceipts';
import {
  isPosePhotoSize,
  type PoseAsset,
  type PoseAssetKind,
  type PoseListPage,
  type PoseTemplate,
  type PoseUploadReceipt,
  poseAssetTypes,
} from '../../../contracts/pose/poseAssets';
import { asPlainObject } from '../../../contracts/values/records';
import type { ServiceConnection } from '../transport/ServiceConnection';
import { assertReadable } from '../uploads/assertReadable';

type Query = Record<string, string | number | undefined>;

const MANNEQUIN = '/client/pose/mannequin';
/**
 * Shared by prepare and confirm, so both announce the same contract and wait up to two minutes.
 */
const MANNEQUIN_POST = { headers: { 'X-Pose-Mannequin-Contract': '2' }, timeoutMs: 120_000 };

/** Leaves out parameters that are absent or empty. */
export function withQuery(path: string, query: Query): string {
  // Zero is kept, so an offset of 0 is still sent, while { limit: 20, cursor: '' } becomes just
  // `?limit=20`.
  const given = Object.entries(query).filter(([, value]) => value !== undefined && value !== '');
  const search = new URLSearchParams(given.map(([name, value]) => [name, String(value)]));
  return given.length > 0 ? `${path}?${search}` : path;
}

/**
 * Serves as a rejection handler. Errors other than a 404 are thrown on unchanged, so a broken
 * connection is not mistaken for a missing record.
 */
export function nullWhenMissing(error: unknown): null {
  if (error instanceof ApiRequestError && error.status === 404) return null;
  throw error;
}

/** The pose library, the account's private pose pictures, and their conversion into mannequins. */
export const poseAssetCalls = (service: ServiceConnection) => {
  const list = <Item>(path: string, query: Query) =>
    service.get(withQuery(path, query)) as Promise<PoseListPage<Item>>;
  // Encoding keeps an id that contains a slash within one path segment.
  const assetPath = (assetId: string) => `/client/pose/assets/${encodeURIComponent(assetId)}`;
  const findByRequest = <Receipt>(kind: string, id: string) =>
    service
      .get(`${MANNEQUIN}/${kind}/by-request/${encodeURIComponent(id)}`)
      .catch(nullWhenMissing) as Promise<Receipt | null>;

  return {
    listPoseTemplates: (filter: Query = {}) => list<PoseTemplate>('/client/pose/templates', filter),
    listPoseAssets: (cursor = '', conditionKind?: string) =>
      list<PoseAsset>('/client/pose/assets', { limit: 20, cursor, conditionKind }),
    listPoseUploadedReferences: (cursor = '') =>
      list<PoseAsset>('/client/pose/assets/uploads', { limit: 20, cursor }),
    getPoseAssetAccess: (assetId: string) => service.get(`${assetPath(assetId)}/access`),

    async deletePoseAsset(assetId: string): Promise<void> {
      // An empty id would leave a path that ends at the collection instead of naming one picture.
      if (!assetId.trim()) throw new UserRefusal('姿势图片 ID 无效');
      const reply = asPlainObject(await service.send('DELETE', assetPath(assetId)));
      // The service must repeat the id and confirm the deletion. Otherwise the user is told to
      // refresh, since the picture may be gone already.
      if (reply.assetId !== assetId || reply.deleted !== true)
        throw new UserRefusal('删除结果暂未同步，请刷新');
    },

    /** Goes through the host, which uses the login bound to this window. */
    async uploadPoseAsset(kind: PoseAssetKind, file: File): Promise<PoseUploadReceipt> {
      const mime = file.type.toLowerCase();
      // Login, size, type and host support are settled before the file is touched, so a hopeless
      // upload ends early with its own message.
      if (!service.accessToken) throw new UserRefusal('请先登录后上传姿势素材');
      if (!isPosePhotoSize(file.size)) throw new UserRefusal('姿势图片不能超过 20 MiB');
      if (!poseAssetTypes(kind).includes(mime)) throw new UserRefusal('姿势图片格式不受支持');
      if (!globalThis.orvanta?.poseUploadAsset) throw new UserRefusal('私有姿势上传尚未就绪');
      // Stands outside the `catch` below, so its errors reach the caller unchanged and are not
      // reworded as a failed upload.
      await assertReadable(file);
      const receipt = await orvanta
        .poseUploadAsset({ kind, filename: file.name, mime, bytes: file })
        .catch(rethrowUploadFailure);
      // The receipt must name an asset and repeat the kind and the byte count; an upload stored
      // short or under another kind is refused.
      if (!receipt?.assetId || receipt.kind !== kind || receipt.size !== file.size) {
        throw new UserRefusal('私有姿势上传回执无效');
      }
      return receipt;
    },

    confirmPoseDepth: (request: MannequinPreparationRequest & { depthAssetId: string }) => {
      // Picks the three ids singly, so further fields of the request are not sent along.
      const { clientRequestId, referenceAssetId, depthAssetId } = request;
      return service.post('/client/pose/depth/confirm', { clientRequestId, referenceAssetId, depthAssetId });
    },

    // The mannequin journal checks these receipts against its entries.
    preparePoseMannequin: (request: MannequinPreparationRequest) =>
      service.post(`${MANNEQUIN}/prepare`, request, MANNEQUIN_POST) as Promise<MannequinPreparationReceipt>,
    // Unlike the lookup by request id, this one rejects when the preparation is missing.
    getPoseMannequinPreparation: (id: string) =>
      service.get(
        `${MANNEQUIN}/preparations/${encodeURIComponent(id)}`,
      ) as Promise<MannequinPreparationReceipt>,
    findPoseMannequinPreparationByRequest: (clientRequestId: string) =>
      findByRequest<MannequinPreparationReceipt>('preparations', clientRequestId),
    confirmPoseMannequin: (request: MannequinConfirmationRequest) =>
      service.post(`${MANNEQUIN}/confirm`, request, MANNEQUIN_POST) as Promise<MannequinConfirmationReceipt>,
    findPoseMannequinConfirmationByRequest: (clientRequestId: string) =>
      findByRequest<MannequinConfirmationReceipt>('confirmations', clientRequestId),
  };
};

/** The host rejects with machine codes, which no user should read. */
function rethrowUploadFailure(cause: unknown): never {
  // Only an exact match with one of these codes asks for a new login. Either way the original
  // error is kept as `cause`.
  const isSignedOut = ['SESSION_STALE', 'UNTRUSTED_SENDER', 'POSE_LOGIN_REFUSED'].includes(errorText(cause));
  throw new UserRefusal(isSignedOut ? LOGIN_EXPIRED_MESSAGE : '素材上传失败，请稍后重试', { cause });
}
