import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  buildGenerationV2Body,
  type GenerationV2Body,
} from '../../../contracts/generation-v2/buildGenerationV2Body';
import {
  assertGenerationV2TerminalReceipt,
  generationV2QueryPath,
} from '../../../contracts/generation-v2/taskReceipts';
import { isUsableReferenceUrl } from '../../../contracts/pose/poseReferences';
import { type BusinessMode, wireBusinessMode } from '../../../contracts/values/businessMode';
import { isNonBlankText } from '../../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord, recordsIn } from '../../../contracts/values/records';
import type { AccountScope } from '../../base/accountScope';
import { isStrictHttpsUrl, referenceCountOf } from '../pose-receipts/canonicalLegacyRequest';
import type { GenerationTask, RegenerateRequest } from '../records/GenerationTask';
import { isAt } from '../records/requestStage';
import { assertImageWorkflow, type ImageWorkflow } from './imageWorkflows';

/**
 * A v2 image request whose outcome is open. The state stays `unknown` after acceptance; the task id marks that.
 * After `quote_changed` the same request may be quoted and sent again; `rejected` means the service confirmed that
 * it accepted nothing.
 */
export interface PendingImageRequest extends GenerationTask {
  generationSubmissionState: 'unconfirmed' | 'unknown' | 'quote_changed' | 'rejected';
  generationBatchId: string;
  outputDir: string;
  regenerateRequest: RegenerateRequest;
}

/** Status of a request whose results are not all saved yet. */
export const SAVE_FAILED = '保存失败';

/** Key in `details`: the user-facing reason why the service refused the request. */
export const REFUSAL = 'refusal';
export const REFUSAL_REASON = 'refusalReason';
/** Key in `details` of a request that the service itself has refused: it can't arrive any more. */
export const REFUSED_FOR_GOOD = 'refusedForGood';

const STATES: readonly unknown[] = ['unconfirmed', 'unknown', 'quote_changed', 'rejected'];

/** From here on the request is only looked up or queried. */
export const isSent = ({ taskId, generationSubmissionState: state }: GenerationTask): boolean =>
  Boolean(taskId) || state === 'unknown';

/** Nothing has happened yet that could cost anything: it may be sent, or dropped. */
export const isUnsent = (entry: GenerationTask): boolean =>
  !isSent(entry) && entry.generationSubmissionState !== 'rejected';

/** Marks an interrupted request as awaiting confirmation. */
export const asWaiting = (entry: PendingImageRequest): PendingImageRequest =>
  isAt(entry, 'preparing')
    ? { ...entry, status: '待确认报价', message: '尚未提交，没有扣点；可以继续生成或取消' }
    : entry;

/** The one request that is stored, priced and sent. */
export const requestBody = ({ regenerateRequest }: PendingImageRequest): GenerationV2Body =>
  buildGenerationV2Body(regenerateRequest.payload, 'submit');

export const isCloneBody = (body: GenerationV2Body): boolean =>
  asPlainObject(body).task_type === 'hot_clone_image';

export const referencesOf = (body: GenerationV2Body) => recordsIn(asPlainObject(body).image_refs);

/** The prompts of outfit and pose requests refer to their pictures by position. */
function assertReferencesComplete(entry: GenerationTask, body: GenerationV2Body): void {
  const references = referencesOf(body);
  const areAll = (isUsable: (reference: PlainRecord) => unknown) =>
    references.length === referenceCountOf(entry) && references.every(isUsable);
  if (
    entry.page === 'outfit_batch' &&
    !isCloneBody(body) &&
    !areAll(({ asset_id, url }) => asset_id || isStrictHttpsUrl(url))
  ) {
    throw new UserRefusal('换装原普通图片请求需要两张完整的参考素材');
  }
  if (entry.page !== 'pose_generation') return;
  const needsAssetIds = ['3.5', '4', '5'].includes(entry.details?.poseGenerationReferenceVersion ?? '');
  if (
    !areAll(({ asset_id, url }) => (needsAssetIds ? asset_id && !url : asset_id || isUsableReferenceUrl(url)))
  ) {
    throw new UserRefusal('姿势参考生图原请求素材与版本不一致，请保留原记录');
  }
}

/** One request for all pictures of an image set. */
const isSetWorkflow = ({ page, workspace }: ImageWorkflow): boolean =>
  page === 'ecommerce_set_designer' && workspace === 'multi_image';

/** Refuses entries that don't belong in this journal or couldn't be identified later. */
export function validatePendingImageRequest(
  entry: GenerationTask,
  businessMode: BusinessMode,
  scope: AccountScope,
  workflow: ImageWorkflow,
): asserts entry is PendingImageRequest {
  assertImageWorkflow(workflow);
  const { regenerateRequest: request, taskId, generationTerminalReceipt: receipt } = entry;
  const isIdentified =
    entry.storageAccountScope === scope.accountScope &&
    entry.businessMode === businessMode &&
    entry.page === workflow.page &&
    entry.selectedClientModel === 'image_gpt_2_5' &&
    entry.generationRoute === 'v2' &&
    isNonBlankText(entry.id) &&
    isNonBlankText(entry.generationBatchId) &&
    isNonBlankText(entry.outputDir) &&
    STATES.includes(entry.generationSubmissionState) &&
    entry.resultIndex === (isSetWorkflow(workflow) ? undefined : 0);
  if (!isIdentified || request?.submitMethod !== 'generation-v2') {
    throw new UserRefusal('恢复记录身份不完整');
  }
  const mode = entry.generationSubmissionState === 'unconfirmed' ? 'quote' : 'submit';
  const body = buildGenerationV2Body(request.payload, mode);
  assertReferencesComplete(entry, body);
  const isComplete =
    body.model === 'image_gpt_2_5' &&
    body.client_request_id === entry.id &&
    body.business_mode === wireBusinessMode(businessMode) &&
    belongsTo(workflow, body, entry) &&
    (!taskId || entry.generationQueryPath === generationV2QueryPath(taskId));
  if (!isComplete) throw new UserRefusal('恢复请求参数不完整');
  if (!receipt) return;
  if (!taskId) throw new UserRefusal('终态凭据缺少已受理任务身份');
  assertGenerationV2TerminalReceipt(receipt, body, taskId);
}

/**
 * The contract of the body ties tasks to workspaces, with two choices left: a poster may be a clone, and several
 * pictures may be an image set.
 */
function belongsTo(
  { page, workspace }: ImageWorkflow,
  body: GenerationV2Body & { task_type?: unknown },
  { outputCount }: GenerationTask,
): boolean {
  // The image page keeps both of its kinds in one list.
  if (body.workspace !== workspace && page !== 'multi_image') return false;
  if (page !== 'outfit_batch' && isCloneBody(body) !== (page === 'hot_clone')) return false;
  const isSet = body.task_type === 'ecommerce_set';
  if (isSet !== isSetWorkflow({ page, workspace })) return false;
  const isSeveral = page === 'multi_image' && body.workspace === 'multi_image';
  return !isSeveral || body.output_count === Number(outputCount);
}
