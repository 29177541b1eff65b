import { UserRefusal } from '../../../../contracts/errors/customerMessage';
import type { PoseChangeDraft } from '../../../../contracts/pose/buildPoseSubmitBody';
import { settleWithConcurrency } from '../../../base/runWithConcurrency';
import { surroundings } from '../../../base/surroundings';
import { fileAddress } from '../../../tasks/records/requestKey';
import { DUPLICATE_REFUSAL } from './hasPendingDuplicatePose';
import { failureFields } from './poseErrors';
import {
  jobAfterEntry,
  matchPoseFolderFiles,
  type PoseFolderBatch,
  type PoseFolderJob,
  settingsOfPlan,
} from './poseFolderBatch';
import { type PoseSubmitter, sendPoseRequest } from './poseSubmitters';
import type { PoseFolderPhoto } from './scanPoseFolder';

interface FolderRun extends PoseSubmitter {
  plan: PoseFolderBatch;
  photos: readonly PoseFolderPhoto[];
  /** Whether a request of another batch, or of a single photo, is making the same picture. */
  isBeingMade(draft: PoseChangeDraft): boolean;
  /** Before anything is sent. The journal keeps what becomes of each job, so no later step rewrites the plan. */
  store(plan: PoseFolderBatch): void;
  onChange(plan: PoseFolderBatch, changedIndex: number): void;
}

export const FOLDER_CONCURRENCY = 5;

/** Sends the jobs that are not accepted yet. A job with a journal entry is only looked up. */
export async function runPoseFolderBatch(run: FolderRun): Promise<PoseFolderBatch> {
  const { pending, isCurrent } = run;
  let { plan } = run;
  if (!isCurrent()) throw new UserRefusal('账号或页面已切换，批量已停止');
  const files = matchPoseFolderFiles(plan, run.photos);
  run.store(plan);
  /** By photo address; the requests name those that they have used. */
  const assets = new Map<string, string | Promise<string>>(
    pending.readAll().map(({ photoAddress = '', body }) => [photoAddress, body.customerAssetId]),
  );

  function customerAssetOf(photoAddress: string, file: File): Promise<string> {
    const known = Promise.resolve(assets.get(photoAddress));
    const asset = known.then((assetId) => pending.photoAsset(file, assetId));
    assets.set(photoAddress, asset);
    return asset;
  }

  async function runJob(job: PoseFolderJob, batchIndex: number): Promise<void> {
    if (job.status === 'accepted' || !isCurrent()) return;
    const { clientRequestId, photoKey } = job;
    const change = (fields: Partial<PoseFolderJob>) => {
      plan = { ...plan, jobs: plan.jobs.with(batchIndex, { ...job, error: '', ...fields }) };
      run.onChange(plan, batchIndex);
    };
    const followJournal = () => change(jobAfterEntry(job, pending.find(clientRequestId), surroundings.now()));
    try {
      const entry = pending.find(clientRequestId);
      if (entry?.status === 'submit_unknown') await pending.recover(clientRequestId);
      if (entry || job.status === 'submit_unknown') return followJournal();

      change({ status: 'uploading' });
      const file = files.get(photoKey);
      if (!file) throw new UserRefusal('模特原图不在当前文件夹');
      const photoAddress = fileAddress(file);
      const customerAssetId = await customerAssetOf(photoAddress, file);
      const { batchId, conditionKind } = plan;
      const draft: PoseChangeDraft = {
        ...settingsOfPlan(plan),
        conditionKind,
        mode: 'image',
        customerAssetId,
        count: 1,
        poseSources: [job.source],
      };
      if (run.isBeingMade(draft)) throw new UserRefusal(DUPLICATE_REFUSAL);
      const receipt = await sendPoseRequest(
        run,
        { ...draft, clientRequestId },
        { photoAddress, batchId, batchIndex, folderPhotoKey: photoKey, folderPhotoName: file.name },
        (status) => change({ status }),
      );
      change(receipt ? { status: 'accepted', mainTaskId: receipt.mainTaskId } : { status: 'queued' });
    } catch (error) {
      const status = pending.find(clientRequestId)?.status;
      // A free refusal has removed the entry. The error may also be that of a lookup, which proves nothing.
      if (status === 'accepted' || status === 'submit_unknown') followJournal();
      else change({ status: 'failed', ...failureFields(error), unknownSince: undefined });
    }
  }

  await settleWithConcurrency(plan.jobs, FOLDER_CONCURRENCY, runJob);
  return plan;
}
