import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import { vessa35QuoteRequest } from '../../../contracts/legacy/imageRequests';
import { type BusinessMode, wireBusinessMode } from '../../../contracts/values/businessMode';
import { imageModelAspectRatio } from '../../../contracts/values/imageModels';
import { tierPixelSize } from '../../../contracts/values/pixelSizes';
import type { PlainRecord } from '../../../contracts/values/records';
import { fileIdentity, makeGenerationDraftKey } from '../../tasks/generation-v2/generationDraftKey';
import type { GenerationTask } from '../../tasks/records/GenerationTask';

/** What the user has chosen for all copies. */
export interface CloneForm {
  readonly businessMode: BusinessMode;
  readonly model: 'image_gpt' | 'image_gpt_2_5';
  /** One copy, of the first reference, or one of each. */
  readonly mode: 'single' | 'multi';
  readonly ratio: string;
  readonly resolution: string;
  readonly keepsPose: boolean;
  readonly keepsMood: boolean;
  readonly wish: string;
}

/** One press of the button: each reference gives a picture with the product in its place. */
export interface CloneOrder extends CloneForm {
  readonly title: string;
  readonly product: File;
  readonly references: readonly File[];
  readonly outputDir: string;
  readonly operator: string;
  readonly orderedAt: string;
}

/** The same for two requests that ask for the same copy. */
export const cloneKey = (form: CloneForm, product?: File, reference?: File): string =>
  makeGenerationDraftKey([form.model, cloneDraftKey({ ...form, mode: 'single' }, product, [reference])]);

/** The draft key of the form's Vessa 3.5 requests. */
export const cloneDraftKey = (
  { businessMode, mode, ratio, resolution, keepsPose, keepsMood, wish }: CloneForm,
  product: File | undefined,
  references: readonly (File | undefined)[],
): string =>
  makeGenerationDraftKey([
    'hot_clone',
    businessMode,
    fileIdentity(product),
    ...references.map(fileIdentity),
    mode,
    ratio,
    resolution,
    keepsPose,
    keepsMood,
    wish.trim(),
  ]);

/** Only Vessa 3.5 gets the pose and mood requirements. */
const requirements = ({ wish, keepsPose, keepsMood }: CloneForm): string =>
  [
    wish.trim(),
    keepsPose ? '优先保留参考图姿势。' : '姿势不作强制保留。',
    keepsMood ? '优先保留参考图风格氛围。' : '风格氛围不作强制保留。',
  ]
    .filter(Boolean)
    .join('\n');

/** The uploaded pictures of one copy. */
type CloneUrls = readonly [reference: string, product: string];

/** The request to Vessa 3.0; without its pictures it can be priced. `place` counts from 1. */
export function legacyCloneRequest(
  form: CloneForm,
  clientRequestId: string,
  { urls, place, count }: { urls?: CloneUrls; place: number; count: number },
): PlainRecord {
  const { businessMode, ratio } = form;
  const size = tierPixelSize(ratio, '1K');
  const [references, products] = urls ? [urls.slice(0, 1), urls.slice(1)] : [[], []];
  const isChild = count > 1;
  const wish = isChild ? form.wish.trim() : form.wish;
  const requirement = wish ? { user_requirements: wish } : {};
  return {
    model: 'image_gpt',
    business_mode: businessMode,
    workspace: 'poster',
    output_count: 1,
    client_request_id: clientRequestId,
    ...requirement,
    urls: [...references, ...products],
    product_urls: products,
    reference_image_ids: references,
    size,
    resolution: size,
    aspectRatio: ratio,
    aspect_ratio: ratio,
    quality: 'high',
    params: {
      task_type: 'hot_clone_image',
      server_output_count: 1,
      display_output_count: 1,
      legacy_output_count: 1,
      ...(isChild && { source_index: place, source_count: count }),
      slice_rows: 1,
      slice_cols: 1,
      tile_ratio: ratio,
      client_result_flow: 'single_output',
      selected_model: 'image_gpt',
      resolution: size,
      output_resolution: size,
      reference_roles: { hot_reference: references, own_product: products },
      selected_client_model: 'image_gpt',
      hot_clone_gpt_mode: 'standard',
      hot_clone_submit_mode: 'standard_single_v1',
      prompt_output_mode: 'single_candidate',
      direct_output_count: 1,
      model_family: 'gpt',
      ...(isChild && requirement),
    },
  };
}

/** The request to Vessa 3.5. */
export function v2CloneRequest(
  form: CloneForm,
  clientRequestId: string,
  [reference, product]: CloneUrls,
): PlainRecord {
  const { businessMode, resolution, ratio } = form;
  const body = {
    model: 'image_gpt_2_5',
    business_mode: wireBusinessMode(businessMode),
    workspace: 'poster',
    task_type: 'hot_clone_image',
    client_request_id: clientRequestId,
    output_count: 1,
    resolution,
    aspect_ratio: ratio,
    reference_roles: { own_product: [{ url: product }], hot_reference: [{ url: reference }] },
    user_requirements: requirements(form),
  };
  return { ...buildGenerationV2Body(body, 'quote') };
}

/** The initial record of one copy. `place` counts from 1. */
export function cloneTask(order: CloneOrder, id: string, place: number): GenerationTask {
  const { businessMode, model, title, ratio, resolution, outputDir, operator, orderedAt } = order;
  const isV2 = model === 'image_gpt_2_5';
  const size = isV2 ? imageModelAspectRatio(model, ratio, resolution) : tierPixelSize(ratio, '1K');
  const legacyTitle = order.references.length > 1 ? `${title} · 图片 ${place}` : title;
  return {
    id,
    businessMode,
    page: 'hot_clone',
    workspace: isV2 ? '爆款复刻' : '一键复刻爆款',
    title: isV2 ? `${title} · ${place}` : legacyTitle,
    outputCount: '1',
    status: '上传素材',
    progress: 20,
    message: '正在上传素材',
    operator,
    outputDir,
    selectedClientModel: model,
    targetOutputSize: size,
    resultIndex: 0,
    resultFiles: { baseName: `${businessMode}_hot_clone` },
    details: {
      模型: isV2 ? 'Vessa3.5' : 'Vessa3.0',
      比例: ratio,
      分辨率: isV2 ? `${resolution} · ${size}` : size,
      pictureKey: cloneKey(order, order.product, order.references[place - 1]),
    },
    createdAt: orderedAt,
    updatedAt: orderedAt,
  };
}

/**
 * One copy without its pictures, for a quote before the upload. Vessa 3.5 can't quote a clone without pictures, so
 * a poster of the same size is quoted instead.
 */
export function clonePriceRequest(form: CloneForm): PlainRecord {
  const plain = { ...form, wish: '' };
  if (form.model === 'image_gpt') return legacyCloneRequest(plain, 'price', { place: 1, count: 1 });
  return {
    ...vessa35QuoteRequest({
      businessMode: form.businessMode,
      sizeTier: form.resolution,
      aspectRatio: form.ratio,
      outputCount: 1,
      userRequirements: requirements(plain),
      urls: [],
      clientRequestId: 'price',
    }),
  };
}
