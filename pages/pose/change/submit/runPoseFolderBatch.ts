import { UserRefusal } from '../../../../contracts/errors/customerMessage';
import type { ApiClient } from '../../../api/ApiClient';
import { makeScopeGuard } from '../../../base/makeScopeGuard';
import { settleWithConcurrency } from '../../../base/runWithConcurrency';
import { surroundings } from '../../../base/surroundings';
import { poseErrorText } from './poseErrors';
import {
  jobAfterEntry,
  matchPoseFolderFiles,
  type PoseFolderBatch,
  type PoseFolderJob,
} from './poseFolderBatch';
import { type PoseSubmitter, sendPoseRequest } from './poseSubmitters';
import type { PoseFolderPhoto } from './scanPoseFolder';

interface FolderRun extends PoseSubmitter {
  api: PoseSubmitter['api'] & Pick<ApiClient, 'uploadPoseAsset'>;
  plan: PoseFolderBatch;
  photos: readonly PoseFolderPhoto[];
  /** Stores the plan, with the index of the job that changed. A throw ends that job. */
  save(plan: PoseFolderBatch, changedIndex?: number): void;
}

export const FOLDER_CONCURRENCY = 5;

/** Sends the jobs that are not accepted yet. A job with a journal entry is only looked up. */
export async function runPoseFolderBatch(run: FolderRun): Promise<PoseFolderBatch> {
  const { api, pending, isCurrent } = run;
  let { plan } = run;
  if (!isCurrent()) throw new UserRefusal('账号或页面已切换，批量已停止');
  const files = matchPoseFolderFiles(plan, run.photos);
  run.save(plan);
  const isSameAccount = makeScopeGuard(plan.accountScope);
  const uploads = new Map<string, Promise<string>>();

  function update(next: PoseFolderBatch, changedIndex?: number): void {
    plan = next;
    // After a new sign-in another workspace owns the stored plan; the journal tells it what was sent.
    if (isSameAccount()) run.save(plan, changedIndex);
  }

  async function uploadPhoto(photoKey: string): Promise<string> {
    const file = files.get(photoKey);
    if (!file) throw new UserRefusal('模特原图不在当前文件夹');
    const { assetId } = await api.uploadPoseAsset('customer', file);
    update({ ...plan, customerAssetIds: { ...plan.customerAssetIds, [photoKey]: assetId } });
    return assetId;
  }

  function customerAssetOf(photoKey: string): string | Promise<string> {
    const asset = plan.customerAssetIds[photoKey] ?? uploads.get(photoKey) ?? uploadPhoto(photoKey);
    if (typeof asset !== 'string') uploads.set(photoKey, asset);
    return asset;
  }

  async function runJob(job: PoseFolderJob, batchIndex: number): Promise<void> {
    if (job.status === 'accepted' || !isCurrent()) return;
    const { clientRequestId, photoKey } = job;
    const change = (fields: Partial<PoseFolderJob>) =>
      update({ ...plan, jobs: plan.jobs.with(batchIndex, { ...job, error: '', ...fields }) }, batchIndex);
    const followJournal = () => change(jobAfterEntry(job, pending.find(clientRequestId), surroundings.now()));
    try {
      const entry = pending.find(clientRequestId);
      if (entry?.status === 'submit_unknown') await pending.recover(clientRequestId);
      if (entry || job.status === 'submit_unknown') return followJournal();

      change({ status: 'uploading' });
      const customerAssetId = await customerAssetOf(photoKey);
      const { batchId, modelId, sizeTier, generationMode, aspectRatio, conditionKind } = plan;
      const settings = { modelId, sizeTier, generationMode, aspectRatio, conditionKind };
      const receipt = await sendPoseRequest(
        run,
        { ...settings, mode: 'image', clientRequestId, customerAssetId, count: 1, poseSources: [job.source] },
        { batchId, batchIndex, folderPhotoKey: photoKey, folderPhotoName: files.get(photoKey)?.name },
        (status) => change({ status }),
      );
      change(receipt ? { status: 'accepted', mainTaskId: receipt.mainTaskId } : { status: 'queued' });
    } catch (error) {
      const status = pending.find(clientRequestId)?.status;
      // A free refusal has removed the entry. The error may also be that of a lookup, which proves nothing.
      if (status === 'accepted' || status === 'submit_unknown') followJournal();
      else change({ status: 'failed', error: poseErrorText(error), unknownSince: undefined });
    }
  }

  await settleWithConcurrency(plan.jobs, FOLDER_CONCURRENCY, runJob);
  return plan;
}
