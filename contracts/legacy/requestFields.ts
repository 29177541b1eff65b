import { UserRefusal } from '../errors/customerMessage';
import { hasHttpScheme, httpUrlList } from '../values/addresses';
import { contentFieldText, recordText } from '../values/fieldText';
import { tierPixelSize } from '../values/pixelSizes';
import type { PlainRecord } from '../values/records';
import { withoutFields } from './withoutFields';

/** Vessa 3.5 needs a confirmed quote, which the legacy routes don't support. */
export function rejectGpt25OnLegacyRoute(request: PlainRecord): void {
  const models = [request.model, request.model_id].map((model) => contentFieldText(model).toLowerCase());
  if (models.includes('image_gpt_2_5')) throw new UserRefusal('Vessa3.5 必须使用已验证的专用图片生成接口');
}

/** The model ids of the legacy routes; an empty text for any other. */
export function normalizeLegacyImageModel(modelId: unknown): string {
  const id = contentFieldText(modelId);
  if (id === 'image_gpt' || id === 'image_nanoBanana2' || id === 'image_gpt_2_5') return id;
  return ['gpt-image-2', 'gpt2.0', 'gpt2'].includes(id.toLowerCase()) ? 'image_gpt' : '';
}

/** A copy of the params that names the model in every field the service has used for it. */
export function stampModelFields(params: PlainRecord, modelId: string): PlainRecord {
  if (!modelId) return { ...params };
  const clientModel = modelId === 'image_gpt' && asksForFastMode(params) ? 'image_gpt_fast' : modelId;
  return {
    ...params,
    model: modelId,
    model_id: modelId,
    model_family: { image_gpt_2_5: 'gpt25', image_gpt: 'gpt' }[modelId] ?? 'nano',
    client_model: clientModel,
    selected_model: modelId,
    selected_client_model: clientModel,
  };
}

function asksForFastMode(params: PlainRecord): boolean {
  return (
    (params.selected_client_model || params.client_model) === 'image_gpt_fast' &&
    (params.product_main_gpt_mode === 'fast' ||
      contentFieldText(params.product_main_submit_mode).includes('fast') ||
      params.client_result_flow === 'direct_multi_output')
  );
}

/** The params of a request for several separate pictures, whose number stands in the body itself. */
export function buildMultiImageParams(params: PlainRecord, aspectRatio: string, size = ''): PlainRecord {
  const counts = [
    'count',
    'output_count',
    'direct_output_count',
    'display_output_count',
    'legacy_output_count',
  ];
  const estimates = ['estimated_points_per_image', 'estimated_total_points', 'expected_return_size'];
  const sizes = { resolution: size, output_resolution: size, resolved_size: size, submit_size: size };
  return {
    ...withoutFields(params, [...counts, ...estimates, ...(size ? ['size_tier'] : [])]),
    ...(size ? sizes : {}),
    task_type: 'multi_image',
    mode: 'multi_image',
    client_result_flow: 'direct_multi_output',
    aspect_ratio: aspectRatio,
  };
}

/** Every web address that a request gives as reference, each once, in order of appearance. */
export function gatherRequestImageUrls(
  request: PlainRecord,
  imageRefs: readonly { url?: string }[],
): string[] {
  const { urls, image_urls, images, reference_image_urls } = request;
  const named = [urls, image_urls, images, reference_image_urls].flatMap(httpUrlList);
  const referred = imageRefs.map(({ url = '' }) => url).filter(hasHttpScheme);
  return [...new Set([...named, ...referred])];
}

/** Pages use either field for the user's text. */
export const promptOf = (request: PlainRecord): string =>
  recordText(request, ['prompt', 'user_requirements', 'userRequirements']);

export function numberField(params: PlainRecord, key: string): number {
  const value = Number(params[key]);
  return Number.isFinite(value) ? value : 0;
}

export function parseBooleanFlag(value: unknown, fallback: boolean): boolean {
  if (typeof value === 'boolean') return value;
  const word = typeof value === 'string' ? value.trim().toLowerCase() : '';
  if (['true', '1', 'yes', 'on'].includes(word)) return true;
  return ['false', '0', 'no', 'off'].includes(word) ? false : fallback;
}

/** The size of one tile of a collage, which legacy models take as the size of the whole. */
export const tilePixelSize = (ratio: string, params: PlainRecord): string =>
  tierPixelSize(contentFieldText(params.tile_ratio) || ratio, '1K');
