import {
  type MultiImageInput,
  modelImageRequest,
  vessa35Request,
} from '../../contracts/legacy/imageRequests';
import type { BusinessMode } from '../../contracts/values/businessMode';
import type { ImageModelId } from '../../contracts/values/imageModels';
import type { PlainRecord } from '../../contracts/values/records';
import type { RegenerateRequest } from '../tasks/records/GenerationTask';
import { ANY_FILE } from '../tasks/records/requestKey';

type SingleImageInput = Omit<MultiImageInput, 'outputCount' | 'userRequirements'> & { prompt: string };

/** The stored request for one picture from an ordinary image model. */
export function ordinaryImageRequest(model: ImageModelId, input: SingleImageInput): RegenerateRequest {
  // Each builder reads only one of the two prompt fields.
  const request = { ...input, outputCount: 1, userRequirements: input.prompt };
  if (model === 'image_gpt_2_5')
    return { submitMethod: 'generation-v2', payload: { ...vessa35Request(request) } };
  const payload = modelImageRequest(model, request);
  // Without a ratio the size is a tier, which Vessa 3.0 would get as a square.
  const isTier = model === 'image_gpt' && input.aspectRatio === 'auto';
  const { urls } = input;
  // The prompt names the pictures by their place, so one that has two roles is sent twice.
  const isRepeated = new Set(urls).size < urls.length;
  return {
    submitMethod: 'generation',
    payload: {
      ...payload,
      ...(isTier && { exact_size: payload.size }),
      ...(isRepeated && { exact_urls: true, image_urls: urls, images: urls, reference_image_urls: urls }),
    },
  };
}

/** One picture of the chosen size, to be priced before there is a prompt. */
export const ordinaryPriceRequest = (
  businessMode: BusinessMode,
  { model, resolution, ratio }: { model: ImageModelId; resolution: string; ratio: string },
  clientRequestId: string,
): PlainRecord =>
  ordinaryImageRequest(model, {
    businessMode,
    sizeTier: resolution,
    aspectRatio: ratio,
    prompt: '商品',
    urls: [ANY_FILE],
    clientRequestId,
  }).payload;
