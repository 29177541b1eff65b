/*
 * Turns the settings of a page into the request record of one image model; nothing is sent from
 * here. A caller picks a builder by model family or by model id, and both routes end in a refusal
 * where no builder fits. The `gpt` and `nano` builders lay their own sizes over the same shared
 * fields, while two other models go through one stricter builder that checks prompt, count and
 * addresses first. Vessa 3.5 has a separate body that is made for a quote. The `NormalRequest`
 * functions return only a handful of fields, or null when the page or model is not theirs.
 */
import { UserRefusal } from '../errors/customerMessage';
import { buildGenerationV2Body, type GenerationV2Body } from '../generation-v2/buildGenerationV2Body';
import { wireBusinessMode } from '../values/businessMode';
import {
  type ImageModelId,
  validateOrdinaryModelSelection,
  vessa21RatioOptions,
  vessa25RatioOptions,
} from '../values/imageModels';
import { imageSizeForRatio } from '../values/pixelSizes';
import type { PlainRecord } from '../values/records';
import type { ImageRef } from './assetReferences';
import { paramValue } from './formFields';
import { gatherRequestImageUrls } from './requestFields';

/** What a page asks for. Each model family has its own request for it. */
export interface MultiImageInput {
  businessMode: string;
  /** "1K", "2K" or "4K". */
  sizeTier?: string;
  /** Such as "3:4", or "auto" where the model chooses. */
  aspectRatio: string;
  /**
   * The `gpt` and `nano` builders pull this into 1 to 10 with `clampOutputCount`, whereas
   * `plainMultiImageRequest` refuses a number outside that range.
   */
  outputCount: number;
  /** The prompt of Vessa 2.0, 3.0 and 3.5. */
  userRequirements?: string;
  /** The prompt of Vessa 2.1 and 2.5. */
  prompt?: string;
  /** Uploaded reference pictures, in order. */
  urls: string[];
  /**
   * In `vessa35Request` a list that is not empty takes the place of `urls`; the older builders
   * send both.
   */
  imageRefs?: Partial<ImageRef>[];
  outputFormat?: string;
  clientRequestId: string;
}

/** The nearest whole number from 1 to 10; 1 for anything that is no number. */
export const clampOutputCount = (count: unknown): number =>
  Math.min(10, Math.max(1, Math.round(Number(count)) || 1));

/**
 * A missing list of refs counts as an empty one. The order of the result matters, because
 * `sharedFields` sends the first address as `image_url`.
 */
export const collectReferenceUrls = ({ urls, imageRefs = [] }: Pick<MultiImageInput, 'urls' | 'imageRefs'>) =>
  gatherRequestImageUrls({ urls }, imageRefs);

/**
 * Only `gpt` and `nano` have a builder here. `gpt25` gets a message of its own, and any other
 * family is told to choose a supported model, so an unknown name never falls through to a default
 * model.
 */
export function buildMultiImageRequest(input: MultiImageInput & { modelFamily: string }): PlainRecord {
  if (input.modelFamily === 'gpt') return gptMultiImageRequest(input);
  if (input.modelFamily === 'nano') return nanoMultiImageRequest(input);
  throw new UserRefusal(
    input.modelFamily === 'gpt25'
      ? 'Vessa3.5 仅允许在服务端能力和报价确认后使用 V2 提交'
      : '请选择支持的图片模型',
  );
}

/** Vessa 3.0. A single picture is submitted to the poster workspace; the params record the page that it came from. */
export function gptMultiImageRequest(input: MultiImageInput): PlainRecord {
  // One picture goes to `poster`, two or more to `multi_image`. The `client_workspace`,
  // `source_workspace` and `original_*` params say `multi_image` in both cases, which is how the
  // origin of a poster stays readable.
  const workspace = input.outputCount > 1 ? 'multi_image' : 'poster';
  // With `auto` there is no ratio to work out pixels from, so the bare tier is sent. Any other
  // ratio is turned into a pixel size of the 1K tier; `sizeTier` is not read for this model.
  const size = input.aspectRatio === 'auto' ? '1K' : imageSizeForRatio('1K', input.aspectRatio);
  return {
    ...sharedFields(input, workspace),
    model: 'image_gpt',
    size,
    resolution: size,
    params: {
      task_type: workspace,
      mode: workspace,
      client_workspace: 'multi_image',
      source_workspace: 'multi_image',
      original_task_type: 'multi_image',
      original_mode: 'multi_image',
      ...generationModeFields(input),
      model_family: 'gpt',
      selected_model: 'image_gpt',
      selected_client_model: 'image_gpt',
      ...sharedParams(input),
      output_resolution: size,
      resolved_size: size,
      submit_size: size,
    },
  };
}

/** Vessa 2.0. */
export function nanoMultiImageRequest(input: MultiImageInput): PlainRecord {
  // Unlike the `gpt` request, this one sends the chosen tier itself as size, not pixels, and the
  // workspace stays `multi_image` even for a single picture.
  return {
    ...sharedFields(input, 'multi_image'),
    model: 'image_nanoBanana2',
    size: input.sizeTier,
    resolution: input.sizeTier,
    params: {
      task_type: 'multi_image',
      mode: 'multi_image',
      ...generationModeFields(input),
      model_family: 'nano',
      selected_model: 'image_nanoBanana2',
      selected_client_model: 'image_nanoBanana2',
      size_tier: input.sizeTier,
      ...sharedParams(input),
      output_resolution: input.sizeTier,
    },
  };
}

/**
 * `urls` carries the uploads as the page gave them, while the gathered list of uploads and refs is
 * repeated under three names. With no picture at all `image_url` is undefined and drops out when
 * the record becomes JSON.
 */
function sharedFields(input: MultiImageInput, workspace: string): PlainRecord {
  // The trimmed text is sent under three names, so they cannot differ; a missing prompt becomes an
  // empty text and is not refused here.
  const prompt = input.userRequirements?.trim() ?? '';
  const references = collectReferenceUrls(input);
  return {
    workspace,
    business_mode: input.businessMode,
    output_count: clampOutputCount(input.outputCount),
    client_request_id: input.clientRequestId,
    prompt,
    prompt_text: prompt,
    user_requirements: prompt,
    urls: input.urls,
    image_urls: references,
    images: references,
    reference_image_urls: references,
    image_url: references[0],
    image_refs: input.imageRefs,
    ratio: input.aspectRatio,
    aspect_ratio: input.aspectRatio,
    aspectRatio: input.aspectRatio,
    format: input.outputFormat || 'JPEG',
  };
}

/**
 * The JPEG fallback repeats the one in `sharedFields`. Change both together, or `format` and
 * `output_format` will disagree.
 */
const sharedParams = (input: MultiImageInput): PlainRecord => ({
  aspect_ratio: input.aspectRatio,
  ratio: input.aspectRatio,
  output_format: input.outputFormat || 'JPEG',
  client_result_flow: 'direct_multi_output',
});

/**
 * One upload or one ref is enough for `image_to_image`. With 2 uploads and 3 refs the counts are 2
 * and 3; with 2 uploads and no refs both are 2 and the placeholders are an empty list. A ref
 * without label or placeholder is counted but adds no placeholder.
 */
function generationModeFields({ urls, imageRefs = [] }: MultiImageInput): PlainRecord {
  if (urls.length === 0 && imageRefs.length === 0) {
    return { generation_mode: 'text_to_image', input_mode: 'text_to_image' };
  }
  return {
    generation_mode: 'image_to_image',
    input_mode: 'image_to_image',
    input_image_count: urls.length,
    reference_image_count: imageRefs.length || urls.length,
    reference_placeholders: imageRefs.map((ref) => ref.label || ref.placeholder).filter(Boolean),
  };
}

/** Vessa 3.5: the body that is quoted and then, once its price is confirmed, submitted. */
export function vessa35Request(input: MultiImageInput & { workspace?: string }): GenerationV2Body {
  const { aspectRatio: ratio, sizeTier: resolution, workspace = 'poster', urls, imageRefs = [] } = input;
  // Ratio and resolution of the body come from this selection and not from the input, so the check
  // must run before the body is built.
  const selection = validateOrdinaryModelSelection('image_gpt_2_5', resolution, ratio);
  // Refs win over plain uploads as a whole; the two lists are not merged. Uploads are wrapped as
  // refs so that one mapping serves both.
  const references = imageRefs.length > 0 ? imageRefs : urls.map((url): Partial<ImageRef> => ({ url }));
  return buildGenerationV2Body(
    {
      model: 'image_gpt_2_5',
      business_mode: wireBusinessMode(input.businessMode),
      workspace,
      client_request_id: input.clientRequestId,
      prompt: input.userRequirements?.trim() ?? '',
      output_count: workspace === 'multi_image' ? input.outputCount : 1,
      aspect_ratio: selection.ratio,
      aspectRatio: selection.aspectRatio,
      resolution: selection.resolution,
      image_refs: references.map(({ asset_id, image_id, url = '' }) => {
        // An id replaces the address. A ref with `asset_id` "a1" and a `blob:` preview address is
        // sent with "a1" alone, so the address that only the browser can open stays behind.
        const assetId = asset_id || image_id;
        return { role: 'reference_image', ...(assetId ? { asset_id: assetId } : { url }) };
      }),
    },
    'quote',
  );
}

/**
 * `plainMultiImageRequest` needs only `id` and `label`; `ratios` and `defaultTier` serve
 * `normalRequest`. The label is put into the messages that the customer reads.
 */
interface PlainModel {
  id: string;
  label: string;
  ratios: readonly string[];
  defaultTier: string;
}

const VESSA_21: PlainModel = {
  id: 'image_nanoBanana2_1',
  label: 'Vessa2.1',
  ratios: vessa21RatioOptions,
  defaultTier: '1K',
};
const VESSA_25: PlainModel = {
  id: 'image_vessa2_5',
  label: 'Vessa2.5',
  ratios: vessa25RatioOptions,
  defaultTier: '2K',
};

export const vessa21MultiImageRequest = (input: MultiImageInput) => plainMultiImageRequest(VESSA_21, input);
export const vessa25MultiImageRequest = (input: MultiImageInput) => plainMultiImageRequest(VESSA_25, input);

/**
 * The checks run in order, so a request with several faults reports the first one: model
 * selection, then prompt, count and addresses.
 */
function plainMultiImageRequest({ id, label }: PlainModel, input: MultiImageInput): PlainRecord {
  const { aspectRatio: ratio, sizeTier: resolution, outputCount, urls } = input;
  const selection = validateOrdinaryModelSelection(id, resolution, ratio);
  const prompt = input.prompt?.trim();
  if (!prompt) throw new UserRefusal(`${label} 需要填写提示词`);
  // Nothing is rounded or clamped: 0, 11 and 2.5 are all refused, where `clampOutputCount` would
  // give 1, 10 and 3.
  if (!Number.isInteger(outputCount) || outputCount < 1 || outputCount > 10) {
    throw new UserRefusal(`${label} 每次只支持生成 1–10 张图片`);
  }
  if (!urls.every((url) => /^https:\/\/[^/?#]/i.test(url))) {
    throw new UserRefusal(`${label} 参考图需要 HTTPS 链接`);
  }
  return {
    model: id,
    business_mode: input.businessMode,
    workspace: 'multi_image',
    output_count: outputCount,
    client_request_id: input.clientRequestId,
    prompt,
    urls,
    size: selection.resolution,
    aspectRatio: selection.ratio,
  };
}

/** A new model needs an entry: it must never be ordered as another one. */
const MODEL_REQUESTS: Readonly<Record<ImageModelId, (input: MultiImageInput) => PlainRecord>> = {
  image_nanoBanana2: nanoMultiImageRequest,
  image_nanoBanana2_1: vessa21MultiImageRequest,
  image_gpt: gptMultiImageRequest,
  // There is no builder for the family named here, so this entry refuses with the message for
  // `gpt25`. The type of the table demands an entry for every `ImageModelId`.
  image_gpt_2_5: (input) => buildMultiImageRequest({ ...input, modelFamily: 'gpt25' }),
  image_vessa2_5: vessa25MultiImageRequest,
  // The family has no branch in `buildMultiImageRequest`, so choosing this model ends in the
  // general refusal.
  image_vessa3_1: (input) => buildMultiImageRequest({ ...input, modelFamily: 'gpt31' }),
};

/** The request for pictures of an older model, without the settings of a page. Refuses all other models. */
export const modelImageRequest = (model: string, input: MultiImageInput): PlainRecord =>
  Object.hasOwn(MODEL_REQUESTS, model)
    ? MODEL_REQUESTS[model as ImageModelId](input)
    : buildMultiImageRequest({ ...input, modelFamily: model });

/** The fields in which a Vessa 2.1 request of the poster and product pages differs; null for all others. */
export const vessa21NormalRequest = (page: string, model: string, params: PlainRecord) =>
  normalRequest(VESSA_21, page, model, params);
export const vessa25NormalRequest = (page: string, model: string, params: PlainRecord) =>
  normalRequest(VESSA_25, page, model, params);

function normalRequest(
  plain: PlainModel,
  page: string,
  model: string,
  params: PlainRecord,
): PlainRecord | null {
  // Null means that the caller's own fields stand; it is no error. The bad values below throw
  // instead.
  if (model !== plain.id || (page !== 'poster' && page !== 'product')) return null;
  // The fallback depends on the page: 9:16 for a poster, 1:1 for a product. A `product` request of
  // Vessa 2.5 with neither field filled thus asks for 1:1 at 2K.
  const ratio = paramValue(params, '输出比例', page === 'poster' ? '9:16' : '1:1');
  const tier = paramValue(params, '分辨率', plain.defaultTier);
  if (!plain.ratios.includes(ratio)) throw new UserRefusal(`${plain.label}不支持当前输出比例，请重新选择`);
  if (!['1K', '2K', '4K'].includes(tier)) throw new UserRefusal(`${plain.label}不支持当前清晰度，请重新选择`);
  // The tier is given as both `size` and `resolution`, and the count is fixed at 1 whatever the
  // params say.
  return { model, workspace: page, output_count: 1, size: tier, resolution: tier, aspectRatio: ratio };
}
