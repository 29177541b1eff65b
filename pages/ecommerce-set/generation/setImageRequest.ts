import type { SetModel } from '../../../contracts/ecommerce-set/setModels';
import {
  type EcommerceSetReference,
  referencesByToken,
  renumberReferences,
} from '../../../contracts/ecommerce-set/setReferences';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import { buildMultiImageRequest, vessa35Request } from '../../../contracts/legacy/imageRequests';
import { asPlainObject } from '../../../contracts/values/records';
import type { RegenerateRequest } from '../../tasks/records/GenerationTask';
import type { SetDesignerState } from '../state/SetDesignerState';

export type SetImageForm = Pick<
  SetDesignerState,
  'businessMode' | 'model' | 'resolution' | 'format' | 'references'
>;

/**
 * An item and its pictures as if the form had no others: "@图片3" in a prompt that is sent with the pictures 1 and 3 names
 * the second of them.
 */
export function withOwnPictures(item: EcommerceSetItem, all: readonly EcommerceSetReference[]) {
  const named = referencesByToken(all, item.references);
  const tokens = named.map(({ token }) => token);
  const references = renumberReferences(named);
  const prompt = item.prompt.replace(
    /@图片\d+/g,
    (token) => references[tokens.indexOf(token)]?.token ?? token,
  );
  return { references, item: { ...item, prompt, references: references.map(({ token }) => token) } };
}

/** These models are told the name of each picture; the others know only its place. */
const namesPictures = (model: string): boolean => model === 'image_gpt' || model === 'image_nanoBanana2';

/** An item, as `submissionItems` gives it, and its pictures in a request for the model. */
export const asSent = (model: string, item: EcommerceSetItem, all: readonly EcommerceSetReference[]) =>
  namesPictures(model)
    ? { item, references: referencesByToken(all, item.references) }
    : withOwnPictures(item, all);

/** Vessa 2.1 and 2.5 take the body of Vessa 2.0 under their own id. */
const BODY_FAMILIES: Record<Exclude<SetModel, 'image_gpt_2_5'>, 'nano' | 'gpt'> = {
  image_nanoBanana2: 'nano',
  image_nanoBanana2_1: 'nano',
  image_vessa2_5: 'nano',
  image_gpt: 'gpt',
};

/** The request for one image of a set, as `submissionItems` gives it. */
export function setImageRequest(
  { businessMode, model, resolution, format, references: all }: SetImageForm,
  ordered: EcommerceSetItem,
  clientRequestId: string,
): RegenerateRequest {
  const { item, references } = asSent(model, ordered, all);
  const input = {
    businessMode,
    sizeTier: resolution,
    aspectRatio: item.ratio,
    outputCount: 1,
    userRequirements: item.prompt,
    clientRequestId,
  };
  if (model === 'image_gpt_2_5') {
    const payload = vessa35Request({ ...input, urls: [], imageRefs: references.map(v2Reference) });
    return { submitMethod: 'generation-v2', payload: { ...payload } };
  }
  const body = buildMultiImageRequest({
    ...input,
    modelFamily: BODY_FAMILIES[model],
    urls: references.map(({ url }) => url),
    imageRefs: references.map(({ token, label, role, asset_id, url }) => ({
      placeholder: token,
      label,
      role,
      asset_id,
      url,
    })),
    outputFormat: format,
  });
  const params = { ...asPlainObject(body.params), selected_model: model, selected_client_model: model };
  return { submitMethod: 'generation', payload: { ...body, model, params } };
}

const v2Reference = ({ asset_id, url }: EcommerceSetReference) => ({
  role: 'reference_image',
  ...(asset_id ? { asset_id } : { url }),
});
