import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type {
  MannequinConfirmationReceipt,
  MannequinPreparationStatus,
} from '../../../contracts/pose/mannequinReceipts';
import { POSE_PHOTO_MAX_BYTES, POSE_PHOTO_TYPES } from '../../../contracts/pose/poseAssets';
import { createLimiter } from '../../../contracts/values/createLimiter';
import type { ApiClient } from '../../api/ApiClient';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { assertStillCurrent } from '../assertStillCurrent';
import { uploadPoseOriginal } from '../library/poseFiles';
import { type MannequinSteps, prepareAndConfirmMannequin } from './prepareMannequin';

interface Conversion {
  /** Null when the preparation is ready but was not confirmed automatically. */
  receipt?: MannequinConfirmationReceipt | null;
  /** The photo has a mannequin already, or its conversion is in the journal. */
  skipped?: 'ready' | 'pending';
  error?: unknown;
}

export interface PoseUploadOutcome extends Conversion {
  file: File;
  assetId?: string;
}

export interface PoseUploadProgress {
  /** `index` is that of the file. The asset id is known once the file is uploaded. */
  onStep?(index: number, step: 'uploading' | MannequinPreparationStatus, assetId?: string): void;
  onSettled?(index: number, outcome: PoseUploadOutcome): void;
}

interface UploadSteps extends Omit<MannequinSteps, 'onStatus'>, PoseUploadProgress {
  api: MannequinSteps['api'] & Pick<ApiClient, 'uploadPoseAsset'>;
  readyAssetIds: Iterable<string>;
}

export const MAX_POSE_UPLOADS = 10;
const UPLOADS_AT_ONCE = 5;

/** Why these photos can't be uploaded as poses; empty when they can. */
export function poseUploadProblem(files: readonly File[]): string {
  if (files.length > MAX_POSE_UPLOADS) return '一次最多上传 10 张姿势参考图；其余请下一次选择。';
  const areUsable = files.every(
    ({ type, size }) => POSE_PHOTO_TYPES.includes(type) && size <= POSE_PHOTO_MAX_BYTES,
  );
  return areUsable ? '' : '参考图须为 JPEG、PNG 或 AVIF，且每张不超过 20 MiB。';
}

/** Uploads and converts photos, several at a time. Files with the same content share one conversion. */
export async function uploadPoseImages(
  files: readonly File[],
  { api, controller, isCurrent, readyAssetIds, onStep, onSettled }: UploadSteps,
): Promise<PoseUploadOutcome[]> {
  if (files.length < 1 || files.length > MAX_POSE_UPLOADS) throw new UserRefusal('一次最多上传10张姿势图片');
  const ready = new Set(readyAssetIds);
  const conversions = new Map<string, Promise<Conversion>>();
  // The service repeats a pose that it knows for free, so it must know the first before it gets the next.
  const inTurn = createLimiter(1);
  const calls: MannequinSteps['api'] = {
    preparePoseMannequin: api.preparePoseMannequin,
    getPoseMannequinPreparation: api.getPoseMannequinPreparation,
    confirmPoseMannequin: (request) => inTurn(() => api.confirmPoseMannequin(request)),
  };

  async function convert(
    assetId: string,
    onStatus: (status: MannequinPreparationStatus) => void,
  ): Promise<Conversion> {
    if (ready.has(assetId)) return { skipped: 'ready' };
    if (controller.readAll().some((entry) => entry.referenceAssetId === assetId))
      return { skipped: 'pending' };
    const steps = { api: calls, controller, isCurrent, onStatus };
    return { receipt: await prepareAndConfirmMannequin(assetId, steps) };
  }

  async function upload(file: File, index: number): Promise<PoseUploadOutcome> {
    let assetId: string | undefined;
    try {
      onStep?.(index, 'uploading');
      assetId = (await uploadPoseOriginal(file, api.uploadPoseAsset)).referenceAssetId;
      onStep?.(index, 'queued', assetId);
      const onStatus = (status: MannequinPreparationStatus) => onStep?.(index, status, assetId);
      if (!conversions.has(assetId)) conversions.set(assetId, convert(assetId, onStatus));
      return { file, assetId, ...(await conversions.get(assetId)) };
    } catch (error) {
      return { file, assetId, error };
    }
  }

  const assertCurrent = () => assertStillCurrent(isCurrent);
  return runWithConcurrency(
    files,
    async (file, index) => {
      const outcome = await upload(file, index);
      assertCurrent();
      onSettled?.(index, outcome);
      return outcome;
    },
    { concurrency: UPLOADS_AT_ONCE, assertCurrent },
  );
}
