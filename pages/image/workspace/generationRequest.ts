import type { GenerationV2ResolutionOption } from '../../../contracts/generation-v2/capabilityOptions';
import type { RegenerateRequest } from '../../tasks/records/GenerationTask';
import { fileAddress, requestKey } from '../../tasks/records/requestKey';
import type { GenerationOrder, Materials } from './GenerationOrder';
import { legacyGenerationBody } from './legacyGenerationBody';
import { v2GenerationBody } from './v2GenerationRequest';

/** The request for an order; `tier` is the chosen resolution of Vessa 3.5. Throws what the user has to change. */
export function generationRequest(
  order: GenerationOrder,
  tier: GenerationV2ResolutionOption | undefined,
  id: string,
  urls: Materials<string>,
): RegenerateRequest {
  const { page, model } = order;
  if (model === 'image_gpt_2_5')
    return { submitMethod: 'generation-v2', payload: v2GenerationBody(order, tier, id, urls) };
  const submitMethod = page === 'detail' && model === 'image_gpt' ? 'detail' : 'generation';
  return { submitMethod, payload: legacyGenerationBody(order, id, urls) };
}

/** Names what an order asks for. */
export function generationKey(order: GenerationOrder, tier?: GenerationV2ResolutionOption): string {
  const { product, model, scene, reference } = order.files;
  const urls = {
    product: product.map(fileAddress),
    model: model.map(fileAddress),
    scene: scene.map(fileAddress),
    reference: reference.map(fileAddress),
  };
  return requestKey((id) => generationRequest(order, tier, id, urls));
}
