/*
 * Reduces a request body to a form that can be compared, and refuses a body that does not fit its
 * task record. `readShape` checks what the workflows have in common, then the reader chosen by
 * model and task type checks the rest and yields the prompt. Duplicate picture fields are compared
 * last. Two bodies count as the same request when both pass and their reduced forms match, so
 * differences in other fields do not matter.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { stripProductMainMarketLine } from '../../../contracts/legacy/collagePrompts';
import { isUsableReferenceUrl, poseReferenceOrderForVersion } from '../../../contracts/pose/poseReferences';
import { hasBlankOrBackslash, safeHttpsUrl } from '../../../contracts/values/addresses';
import { wireBusinessMode } from '../../../contracts/values/businessMode';
import { isOrdinaryImageModel, validateImageModelSelection } from '../../../contracts/values/imageModels';
import { imageSizeForRatio, legacyGpt2KSizes } from '../../../contracts/values/pixelSizes';
import { asPlainObject, isSameJson, type PlainRecord } from '../../../contracts/values/records';
import type { GenerationTask } from '../records/GenerationTask';

/** The form in which a stored body and a sent one are compared. */
interface CanonicalLegacyRequest {
  model: string;
  workflow: 'hot_clone_image' | 'poster' | 'multi_image';
  /**
   * The order counts: reordered pictures make a different request.
   */
  urls: string[];
  ratio: string;
  /**
   * Pixels such as `1536x2048`, or a name such as `1K`, depending on the workflow.
   */
  size: string;
  prompt: string;
}

/**
 * What `readShape` can tell before the workflow is known.
 */
type Shape = Omit<CanonicalLegacyRequest, 'workflow' | 'prompt'>;

const BILLING_KEYS = new Set(
  'billing_account_id actor_user_id charged_points estimated_points unit_points provider access_token api_key'.split(
    ' ',
  ),
);

export const isLegacyRunnerModel = (model: unknown): model is string =>
  isOrdinaryImageModel(model) && model !== 'image_gpt_2_5';

export const isStrictHttpsUrl = (url: unknown): url is string =>
  typeof url === 'string' && !hasBlankOrBackslash(url) && safeHttpsUrl(url) !== null;

/**
 * Searches at any depth. Arrays are covered too, since `Object.entries` lists their items by
 * index.
 */
const hasBillingKey = (value: unknown): boolean =>
  typeof value === 'object' &&
  value !== null &&
  Object.entries(value).some(([key, inner]) => BILLING_KEYS.has(key) || hasBillingKey(inner));

/**
 * Anything but text becomes '', which the prompt readers refuse as a missing prompt.
 */
const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
/**
 * `null` does not count as absent; it is compared like other values.
 */
const isAbsentOr = (value: unknown, expected: unknown): boolean =>
  value === undefined || isSameJson(value, expected);
const rolesOf = (body: PlainRecord) => asPlainObject(asPlainObject(body.params).reference_roles);

/** How many reference pictures a pose or outfit request carries. */
export function referenceCountOf({ page, details = {} }: GenerationTask): number {
  if (page !== 'pose_generation') return details.outfitFaceId ? 3 : 2;
  return poseReferenceOrderForVersion(details.poseGenerationReferenceVersion, details.poseReferenceOrder)
    .length;
}

/**
 * Takes the model from the record and demands that the body agrees. The business mode may be in
 * the record's form or in the wire form; it is not part of the result, so bodies that differ in
 * this alone still compare as equal.
 */
function readShape(body: PlainRecord, task: GenerationTask): Shape {
  const { selectedClientModel: model } = task;
  const { urls } = body;
  const isUsable = task.page === 'pose_generation' ? isUsableReferenceUrl : isStrictHttpsUrl;
  const isComplete =
    isLegacyRunnerModel(model) &&
    body.model === model &&
    isAbsentOr(body.model_id, model) &&
    body.workspace === (model === 'image_gpt' ? 'poster' : 'multi_image') &&
    body.client_request_id === task.id &&
    body.output_count === 1 &&
    [task.businessMode, wireBusinessMode(task.businessMode)].some((mode) => mode === body.business_mode) &&
    Array.isArray(urls) &&
    urls.length === referenceCountOf(task) &&
    urls.every(isUsable) &&
    isAbsentOr(body.aspect_ratio, body.aspectRatio) &&
    !hasBillingKey(body);
  if (!isComplete) throw new UserRefusal('批量换装原请求参数不完整，不能更换模型、素材或计费身份');
  // Ratio and size are merely copied here, with '' for a missing one; the prompt readers judge
  // them.
  return { model, urls, ratio: String(body.aspectRatio ?? ''), size: String(body.size ?? '') };
}

/**
 * For `urls` [base, dress], `hot_reference` must be [base] and `own_product` [dress]. A request
 * with three pictures therefore cannot pass as a clone. Ratio and size must be a pair from the
 * table, and the prompt comes from `user_requirements`, not `prompt`.
 */
function clonePrompt(body: PlainRecord, { urls, ratio, size }: Shape): string {
  const roles = rolesOf(body);
  const prompt = trimmed(body.user_requirements);
  const isComplete =
    Object.keys(roles).length === 2 &&
    isSameJson(
      [roles.hot_reference, roles.own_product],
      urls.map((url) => [url]),
    ) &&
    asPlainObject(body.params).client_result_flow === 'single_output' &&
    Object.entries(legacyGpt2KSizes).some((pair) => isSameJson(pair, [ratio, size])) &&
    body.resolution === size &&
    prompt;
  if (!isComplete) throw new UserRefusal('批量换装原复刻请求的素材或尺寸不完整');
  return prompt;
}

/**
 * The size is stated in several places and all must agree: `1K` for the ratio `auto`, otherwise
 * the pixel size that belongs to the ratio at 1K.
 */
function posterPrompt(body: PlainRecord, { model, ratio, size }: Shape): string {
  const params = asPlainObject(body.params);
  // `allAre('task_type mode', 'poster')` needs both params to equal `poster`; a missing one fails.
  const allAre = (names: string, value: string) => names.split(' ').every((name) => params[name] === value);
  const prompt = trimmed(body.prompt);
  const isComplete =
    prompt &&
    body.user_requirements === body.prompt &&
    validateImageModelSelection(model, { ratio, resolution: '1K' }).ok &&
    size === (ratio === 'auto' ? '1K' : imageSizeForRatio('1K', ratio)) &&
    body.resolution === size &&
    allAre('task_type mode', 'poster') &&
    allAre('client_workspace source_workspace original_task_type original_mode', 'multi_image') &&
    allAre('submit_size resolved_size output_resolution', size) &&
    params.client_result_flow === 'direct_multi_output' &&
    params.selected_client_model === model &&
    Object.keys(rolesOf(body)).length === 0 &&
    body.product_urls === undefined &&
    body.reference_image_ids === undefined;
  if (!isComplete) throw new UserRefusal('批量换装原普通图片请求的素材、提示词或尺寸不完整');
  return prompt;
}

/**
 * Here `size` itself is validated as the resolution. `resolution` and the task type may be left
 * out, but must agree when present.
 */
function multiImagePrompt(body: PlainRecord, { model, ratio, size }: Shape): string {
  const prompt = trimmed(body.prompt);
  const isComplete =
    prompt &&
    validateImageModelSelection(model, { ratio, resolution: size }).ok &&
    isAbsentOr(body.resolution, size) &&
    isAbsentOr(asPlainObject(body.params).task_type, 'multi_image') &&
    Object.keys(rolesOf(body)).length === 0;
  if (!isComplete) throw new UserRefusal('批量换装原普通图生图请求的提示词、清晰度或比例不完整');
  return prompt;
}

const PROMPT_READERS = { hot_clone_image: clonePrompt, poster: posterPrompt, multi_image: multiImagePrompt };

/** Throws unless the body asks for exactly one picture of this record's model and references. */
export function canonicalLegacyRequest(body: PlainRecord, task: GenerationTask): CanonicalLegacyRequest {
  const shape = readShape(body, task);
  const isGpt = shape.model === 'image_gpt';
  // Another model with the clone task type falls to `multi_image`, whose reader refuses that type.
  const isClone = isGpt && asPlainObject(body.params).task_type === 'hot_clone_image';
  if (isClone && task.page === 'pose_generation') throw new UserRefusal('姿势参考生图仅支持普通图片请求');
  const workflow = isClone ? 'hot_clone_image' : isGpt ? 'poster' : 'multi_image';
  const prompt = PROMPT_READERS[workflow](body, shape);
  // The pictures may be repeated under these names; a copy that differs would leave open which
  // list is meant.
  const copies = [body.image_urls, body.images, body.reference_image_urls];
  if (!copies.every((copy) => isAbsentOr(copy, shape.urls))) throw new UserRefusal('原换装素材顺序不一致');
  if (!isAbsentOr(body.image_url, shape.urls[0])) throw new UserRefusal('原换装参考图不一致');
  // Some bodies lose these lines when they are sent.
  return { ...shape, workflow, prompt: stripProductMainMarketLine(prompt) };
}

/**
 * A malformed body on either side throws instead of giving `false`.
 */
export const isSameLegacyRequest = (a: PlainRecord, b: PlainRecord, task: GenerationTask): boolean =>
  isSameJson(canonicalLegacyRequest(a, task), canonicalLegacyRequest(b, task));
