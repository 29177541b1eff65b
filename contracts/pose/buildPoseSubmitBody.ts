/*
 * Checks a pose-change draft against the offered capabilities and turns it into the body to send.
 * One chain of checks serves both the final build and the preflight, which fills in a placeholder
 * id and quote so that the remaining checks can run early. The chain filters the capabilities
 * itself, so callers may pass them as received. An empty string stands for no problem; the builder
 * turns anything else into a refusal.
 */
import { UserRefusal } from '../errors/customerMessage';
import { isNonBlankText } from '../values/fieldText';
import { filterPoseCapabilities } from './filterPoseCapabilities';
import { MANNEQUIN_REQUEST_ID_PATTERN } from './mannequinReceipts';
import {
  DIRECT_POSE_MODEL,
  type PoseCapabilities,
  type PoseSource,
  type PoseSubmitBody,
  poseWireBody,
} from './poseRequests';

/**
 * The flag passed here replaces those of the source pattern, so upper-case ids pass too.
 */
export const POSE_REQUEST_ID_PATTERN = new RegExp(MANNEQUIN_REQUEST_ID_PATTERN, 'i');
/**
 * Has the version digit 4 and variant digit 8 that the id pattern asks for, so a preflight gets
 * past the id check.
 */
const PREFLIGHT_REQUEST_ID = '00000000-0000-4000-8000-000000000000';

/** A request before it has an id and a quote. */
export type PoseChangeDraft = Omit<PoseSubmitBody, 'clientRequestId' | 'pricingKey'>;

/**
 * Exactly one id may be defined, and an empty string counts as defined: a template id beside an
 * empty receipt id makes two and fails. Without a template, the condition kind decides which
 * receipt is accepted, so a depth receipt fails under a mannequin condition.
 */
export function isValidPoseSource(source: PoseSource, conditionKind?: 'mannequin'): boolean {
  const { templateId, conditionReceiptId, depthReceiptId } = source;
  const given = [templateId, conditionReceiptId, depthReceiptId].filter((id) => id !== undefined);
  return (
    given.length === 1 && isNonBlankText(templateId ?? (conditionKind ? conditionReceiptId : depthReceiptId))
  );
}

/**
 * Leaves out the keys of absent ids instead of carrying them as undefined.
 */
export function compactPoseSource({
  templateId,
  conditionReceiptId,
  depthReceiptId,
}: PoseSource): PoseSource {
  if (templateId) return { templateId };
  return conditionReceiptId ? { conditionReceiptId } : { depthReceiptId };
}

/**
 * Returns the first problem found, so the order of the checks decides which message the user sees.
 */
function problemOf(draft: PoseSubmitBody, capabilities: PoseCapabilities): string {
  const { mode, modelId, count, conditionKind, poseSources } = draft;
  if (capabilities.mode !== mode) return '当前模式的模型能力尚未就绪';
  if (mode === 'text' && conditionKind) return '文字换姿不使用人偶条件';
  if (!POSE_REQUEST_ID_PATTERN.test(draft.clientRequestId)) return '请求标识无效';
  // The direct model goes without a quote, so its pricing key may be blank.
  if (modelId !== DIRECT_POSE_MODEL && !isNonBlankText(draft.pricingKey)) return '报价已失效，请重新确认';
  if (!isNonBlankText(draft.customerAssetId) || !isNonBlankText(modelId)) return '请先上传模特图片并选择模型';
  const model = filterPoseCapabilities(capabilities).models.find((each) => each.modelId === modelId);
  if (!model) return '当前图片模型不可用';
  const isOffered = model.options.some(
    ({ generationMode, sizeTier, countValues, aspectRatios }) =>
      generationMode === draft.generationMode &&
      sizeTier === draft.sizeTier &&
      countValues.includes(count) &&
      aspectRatios.includes(draft.aspectRatio ?? ''),
  );
  // The filter leaves only the counts that a mode allows, so the count needs no check of its own.
  if (!isOffered) return '当前模型不支持所选参数组合';
  if (mode === 'text') return isNonBlankText(draft.textPrompt) ? '' : '请输入换姿文字';
  // Needs one source per output. The filter has already cut image and smart counts to 1, so those
  // modes pass here with exactly one source.
  if (
    poseSources?.length === count &&
    poseSources.every((source) => isValidPoseSource(source, conditionKind))
  ) {
    return '';
  }
  if (mode === 'image') return '每张成品须选择一个有效姿势来源';
  // Smart mode may leave out sources altogether, but not when it sets a mannequin condition or
  // gives a list that failed above.
  return poseSources || conditionKind ? '智能换姿须选择一个有效姿势来源' : '';
}

export function buildPoseSubmitBody(draft: PoseSubmitBody, capabilities: PoseCapabilities): PoseSubmitBody {
  const problem = problemOf(draft, capabilities);
  if (problem) throw new UserRefusal(problem);
  return poseWireBody({ ...draft, poseSources: draft.poseSources?.map(compactPoseSource) });
}

/** Why a draft can't be sent, before it has an id and a quote; empty when it can. */
export const preflightPoseDraft = (draft: PoseChangeDraft, capabilities: PoseCapabilities): string =>
  problemOf({ ...draft, clientRequestId: PREFLIGHT_REQUEST_ID, pricingKey: 'preflight' }, capabilities);
