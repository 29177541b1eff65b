/*
 * Checks a raw image request and rebuilds it as the body for the image model, so a field gets in
 * only through a check that returned it. The checks shared with videos come first, then the count,
 * the canvas and the fields of the workflow, which depends on the checked count. The first broken
 * rule throws, so a caller gets a complete body or none.
 */
import { UserRefusal } from '../errors/customerMessage';
import { imageModelAspectRatio, imageModelRatioOptions, validateGpt25PixelSize } from '../values/imageModels';
import { isSizeTier, type SizeTier } from '../values/pixelSizes';
import type { PlainRecord } from '../values/records';
import {
  COMMON_KEYS,
  type CommonBody,
  checkPlace,
  checkPrompt,
  checkRequestId,
  type GenerationV2BodyMode,
} from './commonBodyFields';
import { assetUrl, type GenerationV2Reference, integer, isGiven, refs } from './fieldChecks';
import { imageWorkflow, imageWorkflowKeys } from './imageWorkflow';

/**
 * The index signature makes room for workflow fields, at a price: a misspelled field name still
 * compiles and reads as unknown.
 */
export interface GenerationV2ImageBody extends CommonBody {
  model: 'image_gpt_2_5';
  aspect_ratio: string;
  /** The pixel size registered for the ratio at the tier. */
  aspectRatio: string;
  resolution: SizeTier;
  image_refs?: GenerationV2Reference[];
  /** The fields of the workflow. */
  [field: string]: unknown;
}

/**
 * The union over all image workflows. Passing this list only means that a key is known;
 * imageWorkflow then refuses keys that belong to another workflow.
 */
const IMAGE_KEYS = [
  ...COMMON_KEYS,
  ...['aspect_ratio', 'aspectRatio', 'resolution', 'urls', 'task_type', 'params'],
  ...imageWorkflowKeys,
];
const imageWorkspaces: readonly unknown[] = [
  ...['poster', 'multi_image', 'product_main', 'detail'],
  ...['white_bg', 'image', 'buyer_show'],
];

export function imageBody(input: PlainRecord, mode: GenerationV2BodyMode): GenerationV2ImageBody {
  const place = checkPlace(input, IMAGE_KEYS, imageWorkspaces);
  // The service writes the prompts of these two itself.
  const isWithoutPrompt = input.task_type === 'sku_image' || input.task_type === 'ecommerce_set';
  // A hot clone may also omit its prompt, but one that is given is kept in the body.
  const prompt = checkPrompt(input, isWithoutPrompt || input.task_type === 'hot_clone_image');
  const requestId = checkRequestId(input, mode);
  // The integer check below would accept digits in a text, such as "3", so texts are refused here
  // first. Null is refused too, which leaves the default of 1 to a missing count.
  if (isGiven(input, 'output_count') && !Number.isInteger(input.output_count)) {
    throw new UserRefusal('图片输出张数必须为整数');
  }
  const outputCount = integer(input.output_count ?? 1, 1, 12, '输出张数');
  const canvas = imageCanvas(input);
  const workflow = imageWorkflow(input, outputCount);
  // Omitting image_refs loses nothing, because imageWorkflow has already refused image_refs and
  // urls for the dedicated tasks.
  const isOrdinary = !DEDICATED_TASKS.includes(input.task_type);
  return {
    model: 'image_gpt_2_5',
    ...place,
    ...requestId,
    ...(isWithoutPrompt ? {} : prompt),
    output_count: outputCount,
    ...canvas,
    ...(isOrdinary && { image_refs: imageReferences(input) }),
    ...workflow,
  };
}

/** These name their pictures in fields of their own. */
const DEDICATED_TASKS: readonly unknown[] = ['sku_image', 'ecommerce_set', 'hot_clone_image', 'buyer_show'];

/** The tier, the ratio and the one pixel size that belongs to both. */
function imageCanvas(input: PlainRecord) {
  const { workspace, aspectRatio: size } = input;
  const tier = input.resolution ?? (workspace === 'buyer_show' ? '4K' : '1K');
  if (!isSizeTier(tier)) throw new UserRefusal('Vessa3.5 仅支持登记的 1K、2K、4K 档位');
  const hasSize = isGiven(input, 'aspectRatio');
  if (hasSize && !validateGpt25PixelSize(size, tier)) {
    throw new UserRefusal('Vessa3.5 仅支持所选档位登记的像素尺寸');
  }
  const sizeOf = (ratio: string) => imageModelAspectRatio('image_gpt_2_5', ratio, tier);
  // Works back from a given pixel size to its ratio, so that a request may name the size alone.
  const ratioOfSize = imageModelRatioOptions('image_gpt_2_5', tier).find(
    ({ value }) => sizeOf(value) === size,
  );
  // A stated ratio wins, then the one found from the size, then 1:1. If both were stated, the
  // check below demands that they belong together at this tier.
  const ratio = input.aspect_ratio ?? ratioOfSize?.value ?? '1:1';
  const registered = typeof ratio === 'string' ? sizeOf(ratio) : '';
  if (registered === '' || (hasSize && registered !== size)) {
    throw new UserRefusal('图片逻辑比例与登记像素尺寸不一致');
  }
  if (workspace === 'white_bg' && ratio !== '1:1') throw new UserRefusal('白底工作流仅支持 1:1 画布');
  return { aspect_ratio: String(ratio), aspectRatio: registered, resolution: tier };
}

function imageReferences(input: PlainRecord): GenerationV2Reference[] {
  const references = refs(input.image_refs, ['reference_image']);
  if (!isGiven(input, 'urls')) return references;
  // Even an empty image_refs list counts as given and cannot stand beside urls.
  if (isGiven(input, 'image_refs')) throw new UserRefusal('image_refs 与 urls 不能混用');
  // The pieces are not trimmed, and assetUrl refuses blanks, so a space after a comma makes the
  // request fail.
  const urls = typeof input.urls === 'string' ? input.urls.split(',') : input.urls;
  if (!Array.isArray(urls)) throw new UserRefusal('图片 urls 必须为地址数组或英文逗号字符串');
  return urls.map((url) => ({ role: 'reference_image', url: assetUrl(url) }));
}
