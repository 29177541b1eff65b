import {
  type MultiImageInput,
  modelImageRequest,
  vessa35Request,
} from '../../../contracts/legacy/imageRequests';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';
import type { RegenerateRequest } from '../../tasks/records/GenerationTask';
import { fileAddress, requestKey } from '../../tasks/records/requestKey';
import type { ImageForm } from './imageForm';

/** What a request is made from. */
interface ImageWish {
  readonly form: ImageForm;
  readonly images: readonly ComposerImageRef[];
}

export const imageFiles = ({ images }: ImageWish): File[] => images.flatMap(({ file }) => file ?? []);

/** The request for all pictures of an order. `urls` are the addresses of its `imageFiles`. */
export function imageRequest(
  { form, images }: ImageWish,
  businessMode: BusinessMode,
  clientRequestId: string,
  urls: string[],
): RegenerateRequest {
  const { model, resolution, ratio, count, prompt, format } = form;
  const input: MultiImageInput = {
    businessMode,
    sizeTier: resolution,
    aspectRatio: ratio,
    outputCount: count,
    prompt,
    userRequirements: prompt,
    urls,
    imageRefs: images.map(({ file: _, ...image }, index) => ({
      ...image,
      placeholder: image.label,
      url: urls[index] ?? image.url,
    })),
    outputFormat: format,
    clientRequestId,
  };
  if (model !== 'image_gpt_2_5')
    return { submitMethod: 'generation', payload: modelImageRequest(model, input) };
  const body = vessa35Request({ ...input, workspace: 'multi_image' });
  return { submitMethod: 'generation-v2', payload: { ...body } };
}

/** Names the pictures that an order asks for. */
export const imageKey = (wish: ImageWish, businessMode: BusinessMode): string =>
  requestKey((id) => imageRequest(wish, businessMode, id, imageFiles(wish).map(fileAddress)));
