import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import { type BusinessMode, wireBusinessMode } from '../../../contracts/values/businessMode';
import { imageModelAspectRatio } from '../../../contracts/values/imageModels';
import { tierPixelSize } from '../../../contracts/values/pixelSizes';
import type { PlainRecord } from '../../../contracts/values/records';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import type { GenerationTask, RegenerateRequest } from '../../tasks/records/GenerationTask';
import { fileAddress, requestKey } from '../../tasks/records/requestKey';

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

export const firstCloneForm: CloneForm = {
  businessMode: 'domestic',
  model: 'image_gpt',
  mode: 'multi',
  ratio: '1:1',
  resolution: '1K',
  keepsPose: true,
  keepsMood: true,
  wish: '',
};

/** Those of Vessa 3.0. */
export const LEGACY_RATIOS: readonly string[] = ['1:1', '3:4', '9:16'];

/** One press of the button: each reference gives a picture with the product in its place. */
export interface CloneOrder extends CloneForm {
  readonly title: string;
  readonly product: File;
  readonly references: readonly File[];
  readonly outputDir: string;
  readonly operator: string;
  readonly orderedAt: string;
}

/** Names the copy that this form makes of the reference; empty without a product. */
export function cloneKey(form: CloneForm, product: File | undefined, reference: File): string {
  if (!product) return '';
  const urls = [fileAddress(reference), fileAddress(product)] as const;
  // The same in every selection: a request says which place it has among the others of its press.
  return requestKey((id) => cloneRequest(form, id, { urls, place: 1, count: 2 }));
}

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

/** The request for one copy. `place` counts from 1, among the `count` copies of a press. */
export function cloneRequest(
  form: CloneForm,
  id: string,
  copy: { urls: CloneUrls; place: number; count: number },
): RegenerateRequest {
  return form.model === 'image_gpt_2_5'
    ? { submitMethod: 'generation-v2', payload: v2CloneRequest(form, id, copy.urls) }
    : { submitMethod: 'generation', payload: legacyCloneRequest(form, id, copy) };
}

/** The request to Vessa 3.0. */
function legacyCloneRequest(
  form: CloneForm,
  clientRequestId: string,
  { urls, place, count }: { urls: CloneUrls; place: number; count: number },
): PlainRecord {
  const { businessMode, ratio } = form;
  const size = tierPixelSize(ratio, '1K');
  const [references, products] = [urls.slice(0, 1), urls.slice(1)];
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
function v2CloneRequest(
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
export function cloneTask(
  order: CloneOrder,
  reference: File,
  { id, place }: { id: string; place: number },
): GenerationTask {
  const { businessMode, model, title, ratio, resolution, outputDir, operator, orderedAt } = order;
  const isV2 = model === 'image_gpt_2_5';
  const size = isV2 ? imageModelAspectRatio(model, ratio, resolution) : tierPixelSize(ratio, '1K');
  const legacyTitle = order.references.length > 1 ? `${title} · 图片 ${place}` : title;
  return {
    id,
    businessMode,
    page: 'hot_clone',
    workspace: workspaceLabel(isV2 ? '爆款复刻' : '一键复刻爆款'),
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
      pictureKey: cloneKey(order, order.product, reference),
    },
    createdAt: orderedAt,
    updatedAt: orderedAt,
  };
}
