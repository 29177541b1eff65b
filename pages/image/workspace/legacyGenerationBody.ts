import { legacySliceSpec, requestSizeForImageModel } from '../../../contracts/legacy/collageRequests';
import { stripForbiddenFields } from '../../../contracts/legacy/forbiddenFields';
import { paramValue, productPromptModeFromParams } from '../../../contracts/legacy/formFields';
import { vessa21NormalRequest, vessa25NormalRequest } from '../../../contracts/legacy/imageRequests';
import type { PlainRecord } from '../../../contracts/values/records';
import { allMaterials, type GenerationOrder, type Materials } from './GenerationOrder';
import { generationPrompt } from './generationPrompt';

/** The request of every mode but Vessa 3.5. Throws when the model doesn't offer the ratio or the resolution. */
export function legacyGenerationBody(
  order: GenerationOrder,
  id: string,
  urls: Materials<string>,
): PlainRecord {
  const { page, model, params } = order;
  const spec = legacySliceSpec(page, params);
  const ownFields = vessa21NormalRequest(page, model, params) ?? vessa25NormalRequest(page, model, params);
  const tier = page === 'poster' ? paramValue(params, '分辨率', '4K') : '4K';
  const size = ownFields?.size ?? requestSizeForImageModel(model, spec, spec.tileRatio, tier);
  const prompt = generationPrompt(order, spec.tileRatio);
  const slicing = {
    display_output_count: spec.displayOutputCount,
    legacy_output_count: spec.displayOutputCount,
    slice_rows: spec.rows,
    slice_cols: spec.cols,
    tile_ratio: spec.tileRatio,
    single_output: spec.singleOutput,
    client_result_flow: spec.singleOutput ? 'single_output' : 'collage_then_client_slice',
    selected_model: model,
    selected_client_model: model,
    output_resolution: size,
  };
  const { params: modeParams, ...modeFields } =
    page === 'buyer_show' ? buyerShowFields(slicing, urls) : materialFields(order, slicing, urls);
  // Also before it is stored: the form's fields hold the output folder.
  return stripForbiddenFields({
    model,
    business_mode: order.businessMode,
    workspace: page,
    output_count: 1,
    client_request_id: id,
    prompt,
    user_requirements: prompt,
    urls: allMaterials(page, urls),
    size,
    resolution: size,
    aspectRatio: spec.tileRatio,
    ...(model === 'image_gpt' && { quality: 'high' }),
    ...ownFields,
    ...modeFields,
    params: { ...params, ...modeParams },
  });
}

/** This workspace takes all its parameters as texts. */
const buyerShowFields = (slicing: PlainRecord, { product, reference }: Materials<string>) => ({
  product_urls: product,
  ...(reference.length > 0 && { reference_image_ids: reference }),
  aspect_ratio: slicing.tile_ratio,
  params: {
    ...Object.fromEntries(Object.entries(slicing).map(([name, value]) => [name, String(value)])),
    reference_roles: JSON.stringify({ product, reference }),
  },
});

function materialFields(order: GenerationOrder, slicing: PlainRecord, urls: Materials<string>) {
  const { page, model, params, files } = order;
  const { reference, ...imageRoles } = urls;
  const roles = page === 'video' ? { reference } : imageRoles;
  const shared = {
    ...slicing,
    ...(page === 'product' && { product_main_prompt_mode: productPromptModeFromParams(params) }),
    resolution: slicing.output_resolution,
    selected_files: allMaterials(page, files).map(({ name }) => name),
    reference_priority: Object.keys(roles),
    reference_roles: roles,
  };
  if (page !== 'video') return { params: shared };
  const duration = paramValue(params, '视频时长', '10');
  return {
    duration,
    aspect_ratio: paramValue(params, '画面比例', '9:16'),
    image_urls: reference,
    params: { ...shared, selected_video_model: model, selected_video_duration: duration },
  };
}
