import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type {
  MannequinConfirmationReceipt,
  MannequinPreparationStatus,
} from '../../../contracts/pose/mannequinReceipts';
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

interface UploadSteps extends Omit<MannequinSteps, 'onStatus'> {
  api: MannequinSteps['api'] & Pick<ApiClient, 'uploadPoseAsset'>;
  readyAssetIds?: Iterable<string>;
  onStatus?(assetId: string, status: MannequinPreparationStatus): void;
  onSettled?(outcome: PoseUploadOutcome, settled: number, total: number): void;
}

export const MAX_POSE_UPLOADS = 10;

/** Uploads and converts photos, three at a time. Files with the same content share one conversion. */
export async function uploadPoseImages(
  files: readonly File[],
  steps: UploadSteps,
): Promise<PoseUploadOutcome[]> {
  if (files.length < 1 || files.length > MAX_POSE_UPLOADS) throw new UserRefusal('一次最多上传10张姿势图片');
  const { api, controller, isCurrent } = steps;
  const ready = new Set(steps.readyAssetIds);
  const conversions = new Map<string, Promise<Conversion>>();
  let settled = 0;

  async function convert(assetId: string): Promise<Conversion> {
    if (ready.has(assetId)) return { skipped: 'ready' };
    if (controller.readAll().some((entry) => entry.referenceAssetId === assetId))
      return { skipped: 'pending' };
    const onStatus = (status: MannequinPreparationStatus) => steps.onStatus?.(assetId, status);
    return { receipt: await prepareAndConfirmMannequin(assetId, { api, controller, isCurrent, onStatus }) };
  }

  async function upload(file: File): Promise<PoseUploadOutcome> {
    let assetId: string | undefined;
    try {
      assetId = (await uploadPoseOriginal(file, api.uploadPoseAsset)).referenceAssetId;
      if (!conversions.has(assetId)) conversions.set(assetId, convert(assetId));
      return { file, assetId, ...(await conversions.get(assetId)) };
    } catch (error) {
      return { file, assetId, error };
    }
  }

  const assertCurrent = () => assertStillCurrent(isCurrent);
  return runWithConcurrency(
    files,
    async (file) => {
      const outcome = await upload(file);
      assertCurrent();
      settled += 1;
      steps.onSettled?.(outcome, settled, files.length);
      return outcome;
    },
    { concurrency: 3, assertCurrent },
  );
}
