import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { type AccountScope, currentAccountScope } from '../../base/accountScope';
import { createJournal } from '../../base/createJournal';
import type { GenerationTask } from '../records/GenerationTask';
import { stageOf } from '../records/requestStage';
import { DEFAULT_IMAGE_WORKFLOW, type ImageWorkflow, pendingImageStorageKey } from './imageWorkflows';
import { isSent, type PendingImageRequest, validatePendingImageRequest } from './PendingImageRequest';

/**
 * The journal of open v2 image requests, one list per page. An entry is written and read back before anything is
 * sent, and removed when its end is certain, so a request is found again after a crash or a lost reply and never
 * made twice. A step whose write fails is not carried out.
 */

const journalOf = (businessMode: BusinessMode, workflow: ImageWorkflow) =>
  createJournal<GenerationTask>({
    key: (scope) => pendingImageStorageKey(businessMode, scope, workflow),
    idOf: ({ id }) => id,
    validate: (entry, scope) => validatePendingImageRequest(entry, businessMode, scope, workflow),
    limit: { characters: 2_000_000 },
    messages: {
      unreadable: '图片原请求恢复记录无法读取；请保留本地数据并联系支持，为避免重复扣点暂不创建新任务',
      full: '待处理图片请求超过本地容量，暂不能提交新任务；旧任务仍会继续查询',
      notSaved: '图片原请求恢复记录无法完整保存，本次未提交；请检查本地存储并保留原请求',
      accountSwitched: '账号已切换，本次未提交',
    },
  });

export const readPendingImageRequests = (
  businessMode: BusinessMode,
  scope: AccountScope = currentAccountScope(),
  workflow: ImageWorkflow = DEFAULT_IMAGE_WORKFLOW,
) => journalOf(businessMode, workflow).read(scope) as PendingImageRequest[];

/** Replaces the whole list and returns it as stored. */
export const writePendingImageRequests = (
  businessMode: BusinessMode,
  entries: readonly GenerationTask[],
  scope: AccountScope,
  workflow: ImageWorkflow,
) => journalOf(businessMode, workflow).write(entries, scope) as PendingImageRequest[];

/** Adds new entries and replaces those of the same id, validated against the stored list. */
export function mergePendingImageRequests(
  businessMode: BusinessMode,
  changed: readonly GenerationTask[],
  scope: AccountScope = currentAccountScope(),
  workflow: ImageWorkflow = DEFAULT_IMAGE_WORKFLOW,
): PendingImageRequest[] {
  const stored = readPendingImageRequests(businessMode, scope, workflow);
  const next = new Map<string, PendingImageRequest>(stored.map((entry) => [entry.id, entry]));
  for (const entry of changed) {
    validatePendingImageRequest(entry, businessMode, scope, workflow);
    const earlier = next.get(entry.id);
    if (earlier && !isSameRequest(earlier, entry)) {
      throw new UserRefusal('不能更改已发出的图片请求，系统正在查询原任务');
    }
    next.set(entry.id, entry);
  }
  return writePendingImageRequests(businessMode, [...next.values()], scope, workflow);
}

/** For the next lookup, by which the page may have closed and the account signed out. */
export const notePendingImageRefusal = (
  businessMode: BusinessMode,
  id: string,
  refusal: GenerationTask['details'],
  scope: AccountScope,
  workflow: ImageWorkflow,
): void =>
  journalOf(businessMode, workflow).endRefused(id, scope, (entry) => ({
    ...entry,
    details: { ...entry.details, ...refusal },
  }));

/** An entry's request never changes, and its submission state never moves backwards. */
function isSameRequest(earlier: PendingImageRequest, entry: PendingImageRequest): boolean {
  const { taskId, generationSubmissionState: state } = earlier;
  const isFingerprintKept =
    earlier.regenerateRequest.payload.quote_fingerprint === entry.regenerateRequest.payload.quote_fingerprint;
  return (
    quoteText(earlier) === quoteText(entry) &&
    earlier.generationBatchId === entry.generationBatchId &&
    (isFingerprintKept || !isSent(earlier)) &&
    (!taskId || taskId === entry.taskId) &&
    !(state === 'unknown' && entry.generationSubmissionState === 'unconfirmed') &&
    (state !== 'rejected' || entry.generationSubmissionState === 'rejected')
  );
}

const quoteText = ({ regenerateRequest }: PendingImageRequest): string =>
  JSON.stringify(buildGenerationV2Body(regenerateRequest.payload, 'quote'));

/** For each removal reason: the condition on the entry, and the error when it isn't met. */
const REMOVALS = {
  'cancel-unconfirmed': {
    isAllowed: (entry: PendingImageRequest) => !isSent(entry),
    refusal: '受理状态未知的请求不能放弃，系统正在查询原任务',
  },
  'terminal-recorded': {
    isAllowed: (entry: PendingImageRequest) =>
      Boolean(entry.taskId) && ['saved', 'failed'].includes(stageOf(entry)),
    refusal: '图片任务尚未明确结束，不能移除恢复记录',
  },
  'server-rejected': {
    isAllowed: ({ taskId, generationSubmissionState: state }: PendingImageRequest) =>
      !taskId && state === 'rejected',
    refusal: '原请求尚未被服务端明确拒绝，不能清除恢复记录',
  },
};

export type RemovalReason = keyof typeof REMOVALS;

export function removePendingImageRequests(
  businessMode: BusinessMode,
  ids: readonly string[],
  reason: RemovalReason,
  scope: AccountScope = currentAccountScope(),
  workflow: ImageWorkflow = DEFAULT_IMAGE_WORKFLOW,
): PendingImageRequest[] {
  const { isAllowed, refusal } = REMOVALS[reason];
  const stored = readPendingImageRequests(businessMode, scope, workflow);
  const isLeaving = ({ id }: PendingImageRequest) => ids.includes(id);
  if (!stored.filter(isLeaving).every(isAllowed)) throw new UserRefusal(refusal);
  const kept = stored.filter((entry) => !isLeaving(entry));
  return writePendingImageRequests(businessMode, kept, scope, workflow);
}
