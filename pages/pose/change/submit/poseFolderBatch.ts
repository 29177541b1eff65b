import { UserRefusal } from '../../../../contracts/errors/customerMessage';
import type { MessageReason } from '../../../../contracts/errors/Message';
import { isValidPoseSource, type PoseChangeDraft } from '../../../../contracts/pose/buildPoseSubmitBody';
import type { PoseModelOption, PoseSource, PoseSubmitBody } from '../../../../contracts/pose/poseRequests';
import { paidCalls } from '../../../../contracts/values/paidCalls';
import { asPlainObject } from '../../../../contracts/values/records';
import { randomUuid } from '../../../base/requestIds';
import { surroundings } from '../../../base/surroundings';
import { writeVerified } from '../../../base/writeVerified';
import type { PosePendingStore } from './createPosePendingStore';
import { repeatingOfEntry } from './poseEntryStage';
import { NEVER_ARRIVED, RECONNECTING } from './poseErrors';
import { type PosePendingEntry, requestIdOf } from './posePendingJournal';
import { MAX_POSE_SELECTION, poseSourceKey } from './poseSources';
import type { PoseFolderPhoto, PoseFolderPhotoFacts } from './scanPoseFolder';

export interface PoseFolderJob {
  clientRequestId: string;
  photoKey: string;
  poseIndex: number;
  source: PoseSource;
  status: 'queued' | 'uploading' | 'quoting' | 'submitting' | 'accepted' | 'submit_unknown' | 'failed';
  mainTaskId?: string;
  error: string;
  /** Of the error. */
  reason?: MessageReason;
  /** When it was first seen as `submit_unknown`. */
  unknownSince?: number;
  /** An earlier press has ordered it, and has its card. */
  isEarlier?: boolean;
}

export interface PoseFolderSettings extends Pick<PoseModelOption, 'sizeTier' | 'generationMode'> {
  modelId: string;
  aspectRatio: string;
}

/** The stored plan of a folder batch: one job for each photo and pose. An account has at most one. */
export interface PoseFolderBatch extends PoseFolderSettings {
  version: 1;
  batchId: string;
  accountScope: string;
  conditionKind: 'mannequin';
  photos: PoseFolderPhotoFacts[];
  jobs: PoseFolderJob[];
}

/** A request without its id, photo and pose. What is added to it later is a setting, too. */
export const settingsOfRequest = <Draft extends PoseChangeDraft>({
  clientRequestId,
  pricingKey,
  mode,
  customerAssetId,
  count,
  conditionKind,
  textPrompt,
  poseSources,
  ...settings
}: Draft & Partial<PoseSubmitBody>) => settings;

export const settingsOfPlan = ({
  version,
  batchId,
  accountScope,
  conditionKind,
  photos,
  jobs,
  ...settings
}: PoseFolderBatch): PoseFolderSettings => settings;

/** Compares what both have: a request of an earlier version lacks newer settings. */
export const haveSameSettings = (order: object, request: object): boolean => {
  const known = new Map(Object.entries(request));
  return Object.entries(order).every(([name, value]) => !known.has(name) || known.get(name) === value);
};

export function planPoseFolderBatch(
  accountScope: string,
  photos: readonly PoseFolderPhoto[],
  poseSources: readonly PoseSource[],
  settings: PoseFolderSettings,
  /** The requests of pictures that exist or are being made, at the places of their jobs. */
  kept: readonly (PosePendingEntry | undefined)[] = [],
): PoseFolderBatch {
  const poses = poseSources.length;
  if (
    photos.length === 0 ||
    poses === 0 ||
    poses > MAX_POSE_SELECTION ||
    !settings.modelId ||
    !settings.aspectRatio
  ) {
    throw new UserRefusal('文件夹批量参数不完整');
  }
  const areValid = poseSources.every((source) => isValidPoseSource(source, 'mannequin'));
  if (!areValid || new Set(poseSources.map(poseSourceKey)).size < poses) {
    throw new UserRefusal('姿势来源须为不同的已就绪人偶或模板');
  }
  const batchId = randomUuid();
  const jobs = photos.flatMap(({ key: photoKey }, photoIndex) =>
    poseSources.map((source, poseIndex): PoseFolderJob => {
      const job = { photoKey, poseIndex, source, error: '' };
      const entry = kept[photoIndex * poses + poseIndex];
      if (!entry) return { ...job, clientRequestId: randomUuid(), status: 'queued' };
      const status = entry.mainTaskId ? 'accepted' : 'submit_unknown';
      const { mainTaskId } = entry;
      return { ...job, clientRequestId: requestIdOf(entry), status, mainTaskId, isEarlier: true };
    }),
  );
  assertUniqueIds(jobs);
  return {
    version: 1,
    batchId,
    accountScope,
    photos: photos.map(({ file: _file, ...facts }) => facts),
    jobs,
    ...settings,
    conditionKind: 'mannequin',
  };
}

/** Why the picked photos are not the plan's folder; empty when they are. */
export function poseFolderMismatch(plan: PoseFolderBatch, photos: readonly PoseFolderPhotoFacts[]): string {
  if (photos.length !== plan.photos.length) return '请重新选择原文件夹，照片数量不一致';
  const identity = ({ key, path, size, type, sha256 }: PoseFolderPhotoFacts) =>
    [key, path, size, type, sha256].join('\n');
  const picked = new Set(photos.map(identity));
  return plan.photos.every((photo) => picked.has(identity(photo)))
    ? ''
    : '文件夹内容与上次批次不一致，请选择原始文件夹';
}

/** The picked files by photo key. */
export function matchPoseFolderFiles(
  plan: PoseFolderBatch,
  photos: readonly PoseFolderPhoto[],
): Map<string, File> {
  const mismatch = poseFolderMismatch(plan, photos);
  if (mismatch) throw new UserRefusal(mismatch);
  return new Map(photos.map(({ key, file }) => [key, file]));
}

/**
 * Gives new request ids to the jobs of which nothing was admitted, and to those whose tasks have failed. Under its old
 * id, a lookup would take an earlier refusal for the answer to a retry that is still on its way. Throws when the journal
 * can't tell.
 */
export function renewUnsentJobs(
  plan: PoseFolderBatch,
  pending: PosePendingStore,
  statuses: ReadonlyMap<string, string>,
): PoseFolderBatch {
  const entries = new Map(pending.read().map((entry) => [requestIdOf(entry), entry]));
  const isFree = ({ status, clientRequestId }: PoseFolderJob) => {
    const entry = entries.get(clientRequestId);
    if (status === 'accepted') return false;
    return entry ? repeatingOfEntry(entry, statuses) === 'anew' : status !== 'submit_unknown';
  };
  const jobs = plan.jobs.map((job): PoseFolderJob => {
    const { photoKey, poseIndex, source } = job;
    return isFree(job)
      ? { photoKey, poseIndex, source, clientRequestId: randomUuid(), status: 'queued', error: '' }
      : job;
  });
  assertUniqueIds(jobs);
  return { ...plan, jobs };
}

function assertUniqueIds(jobs: readonly PoseFolderJob[]): void {
  if (new Set(jobs.map((job) => job.clientRequestId)).size < jobs.length)
    throw new UserRefusal('文件夹批量请求标识重复');
}

/** The job as its journal entry describes it: the journal is written first, and so knows more. */
export function jobAfterEntry(
  job: PoseFolderJob,
  entry: PosePendingEntry | undefined,
  now: number,
  statuses: ReadonlyMap<string, string> = new Map(),
): PoseFolderJob {
  // The next press makes the missing picture, and pays for no other.
  if (entry?.status === 'accepted' && repeatingOfEntry(entry, statuses) === 'anew')
    return job.status === 'failed' ? job : { ...job, status: 'failed', error: '生成失败' };
  if (job.status === 'accepted') return job;
  if (entry?.status === 'accepted')
    return { ...job, status: 'accepted', mainTaskId: entry.mainTaskId, error: '' };
  if (entry && entry.status !== 'submit_unknown') {
    const error = entry.status === 'missing' ? NEVER_ARRIVED : '报价已变化，请重新确认批次';
    return job.status === 'failed' ? job : { ...job, status: 'failed', error };
  }
  const isOpen = entry !== undefined || job.status === 'submit_unknown';
  if (!isOpen || (job.status === 'submit_unknown' && job.unknownSince !== undefined)) return job;
  const unknownSince = entry?.sentAt ?? job.unknownSince ?? now;
  return { ...job, status: 'submit_unknown', error: RECONNECTING, unknownSince };
}

/** Nothing of the plan can move on: each job is settled, or has been without an answer for a long time. */
export const isPlanExhausted = ({ jobs }: PoseFolderBatch, now: number): boolean =>
  jobs.every(
    ({ status, unknownSince = now }) =>
      status === 'accepted' ||
      status === 'failed' ||
      (status === 'submit_unknown' && now - unknownSince >= paidCalls.poseChange.lostAfterMs),
  );

/** What the next press sends. */
export const jobsToSend = ({ jobs }: PoseFolderBatch): PoseFolderJob[] =>
  jobs.filter(({ status }) => status !== 'accepted' && status !== 'submit_unknown');

export const isPlanAccepted = ({ jobs }: PoseFolderBatch): boolean =>
  jobs.every(({ status }) => status === 'accepted');

export function createPoseFolderBatchStore(accountScope: string) {
  const key = `pose:folder-batch:${accountScope}`;
  return {
    read(): PoseFolderBatch | null {
      try {
        const plan = JSON.parse(surroundings.storage.getItem(key) ?? 'null');
        const { version, jobs, photos, accountScope: owner } = asPlainObject(plan);
        return version === 1 && owner === accountScope && Array.isArray(jobs) && Array.isArray(photos)
          ? plan
          : null;
      } catch {
        return null;
      }
    },
    save(plan: PoseFolderBatch): void {
      if (plan.accountScope !== accountScope) throw new UserRefusal('文件夹批次账号不匹配');
      writeVerified(key, JSON.stringify(plan), '批次清单无法保存，请清理存储空间或减少照片后重试');
    },
    clear: (): void => surroundings.storage.removeItem(key),
  };
}
