/*
 * Defines the stored record of an outfit or pose request whose outcome is open, and the journal
 * that keeps such records. Each pairing of business mode and page has its own journal.
 * `checkLegacyRecord` is the journal's validator: it checks the record's identity and state, then
 * has the payload checked against the record, and finally compares the payload with the body that
 * was sent, if one is stored.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { isNonBlankText } from '../../../contracts/values/fieldText';
import { type AccountScope, currentAccountScope } from '../../base/accountScope';
import { createJournal } from '../../base/createJournal';
import type { GenerationTask, RegenerateRequest } from '../records/GenerationTask';
import { canonicalLegacyRequest, isLegacyRunnerModel, isSameLegacyRequest } from './canonicalLegacyRequest';

export type LegacyRunnerPage = 'outfit_batch' | 'pose_generation';

/**
 * An outfit or pose request to a legacy model whose outcome is open. The state stays `unknown` after the service has
 * accepted it; the task id marks acceptance.
 */
export interface LegacyPendingRequest extends GenerationTask {
  selectedClientModel: string;
  generationBatchId: string;
  /**
   * `support_required` is valid only without a task id and with a matching lookup result in
   * `details`.
   */
  generationSubmissionState: 'unconfirmed' | 'unknown' | 'support_required';
  outputDir: string;
  regenerateRequest: RegenerateRequest;
  details: Record<string, string>;
}

export const RUNNER_SWITCHED = '账号或页面已切换，请在原账号恢复换装任务';

/**
 * Ids starting with `v2_`, in upper or lower case, are not legacy ones.
 */
export const isLegacyTaskId = (id: unknown): id is string => isNonBlankText(id) && !/^v2_/i.test(id);

/**
 * The id lives under a different key for each page; `checkLegacyRecord` refuses a record where it
 * is missing or blank.
 */
const pairIdOf = ({ page, details }: GenerationTask) =>
  page === 'pose_generation' ? details?.poseGenerationJobId : details?.outfitPairId;

/** Equal for two requests that would make the same picture. */
export const pairIdentityKey = (task: GenerationTask): string =>
  JSON.stringify([task.selectedClientModel, pairIdOf(task)]);

/** Only such a record may still be sent or cancelled. */
export const isUnsentLegacyTask = ({ taskId, generationSubmissionState, details }: GenerationTask): boolean =>
  !taskId && generationSubmissionState === 'unconfirmed' && !details?.outfitLegacySerializedBody;

/**
 * Details hold text, so the flag is compared as a string: `outcome_unknown` goes with 'true' and
 * `failed_pre_upstream` with 'false'. Any other combination is invalid.
 */
function hasValidState({ generationSubmissionState: state, taskId, details = {} }: GenerationTask): boolean {
  if (state !== 'support_required') return state === 'unconfirmed' || state === 'unknown';
  const { legacyLookupTerminal: reason, legacyLookupRequiresSupport: requiresSupport } = details;
  return (
    !taskId &&
    (reason === 'outcome_unknown' || reason === 'failed_pre_upstream') &&
    requiresSupport === String(reason === 'outcome_unknown')
  );
}

/**
 * Throws on the first check that fails; returning normally is what narrows the type. Pose records
 * must name their page, because the default accepts outfits alone.
 */
export function checkLegacyRecord(
  task: GenerationTask,
  businessMode: BusinessMode,
  scope: AccountScope,
  page: LegacyRunnerPage = 'outfit_batch',
): asserts task is LegacyPendingRequest {
  const { regenerateRequest: request } = task;
  const isIdentified =
    task.storageAccountScope === scope.accountScope &&
    task.businessMode === businessMode &&
    task.page === page &&
    isLegacyRunnerModel(task.selectedClientModel) &&
    [task.id, task.generationBatchId, task.outputDir, pairIdOf(task)].every(isNonBlankText) &&
    task.outputCount === '1' &&
    task.resultIndex === 0 &&
    task.generationRoute === undefined &&
    task.generationQueryPath === undefined &&
    (task.taskId === undefined || isLegacyTaskId(task.taskId)) &&
    hasValidState(task);
  if (!isIdentified || request?.submitMethod !== 'generation')
    throw new UserRefusal('批量换装恢复记录身份不完整');
  // Called for its refusals; the result is not needed. It runs even when nothing has been sent
  // yet.
  canonicalLegacyRequest(request.payload, task);
  // The comparison is between reduced forms, so the sent text need not equal the payload word for
  // word. A changed model, picture, size or prompt is refused, since sending again would then
  // order something else.
  const sent = task.details?.outfitLegacySerializedBody;
  if (sent && !isSameLegacyRequest(JSON.parse(sent), request.payload, task)) {
    throw new UserRefusal('批量换装原请求快照已变化，不能重复提交');
  }
}

/**
 * An outfit journal for domestic use has the key `orvx.outfit.legacy.pending.v1:domestic`. The
 * account is not in this key; the validator compares it with the scope it is given.
 */
export const legacyJournal = (businessMode: BusinessMode, page: LegacyRunnerPage) =>
  createJournal<LegacyPendingRequest>({
    key: `orvx.${page === 'outfit_batch' ? 'outfit' : page}.legacy.pending.v1:${businessMode}`,
    idOf: ({ id }) => id,
    validate: (entry, scope) => checkLegacyRecord(entry, businessMode, scope, page),
    // Entries grow when they are sent and accepted; a limit on characters would refuse those updates.
    limit: { characters: Infinity, entries: 1000 },
    messages: {
      unreadable: '批量换装原请求无法读取，请保留本地数据并联系支持；为避免重复扣点暂不新建任务',
      full: '未完成换装请求已达1000项，暂不能提交新任务；旧任务仍会继续查询',
      notSaved: '本地任务记录保存失败，已停止后续提交；请检查磁盘空间',
      accountSwitched: RUNNER_SWITCHED,
    },
  });

/**
 * The default scope is looked up at the time of the call. Pass one explicitly to stay with an
 * account that may since have been switched.
 */
export const loadLegacyPending = (
  businessMode: BusinessMode,
  scope = currentAccountScope(),
  page: LegacyRunnerPage = 'outfit_batch',
): LegacyPendingRequest[] => legacyJournal(businessMode, page).read(scope);
