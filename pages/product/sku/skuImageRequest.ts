import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import { type BusinessMode, wireBusinessMode } from '../../../contracts/values/businessMode';
import type { PlainRecord } from '../../../contracts/values/records';
import type { uploadFiles } from '../../api/uploads/uploads';
import type { LegacyPageApi } from '../../tasks/legacy/legacyPageRequest';
import type { RegenerateRequest } from '../../tasks/records/GenerationTask';
import { fileAddress, fileAddresses, requestKey } from '../../tasks/records/requestKey';
import type { SkuForm } from './SkuForm';
import { SKU_SIZE_TIER, skuPackLabel } from './skuPresets';

/** What the user chooses for one SKU picture. */
export interface SkuImageChoice {
  model?: string;
  resolution?: string;
  referenceMode: string;
  skuQuantity: number;
  templateId: string;
  aspectRatio: string;
}

interface SkuImageRequestInput extends SkuImageChoice {
  businessMode: BusinessMode;
  clientRequestId: string;
  productImageUrl: string;
  referenceImageUrls: readonly string[];
}

const LEGACY_MODELS = ['image_gpt', 'image_nanoBanana2', 'image_nanoBanana2_1', 'image_vessa2_5'];

/** The body for either route; Vessa 3.5 gets the quote form. */
export function buildSkuImageRequest(input: SkuImageRequestInput): PlainRecord {
  const { model = 'image_gpt', resolution = SKU_SIZE_TIER, productImageUrl, referenceImageUrls } = input;
  const request = { model, workspace: 'image', output_count: 1, client_request_id: input.clientRequestId };
  const picture = {
    task_type: 'sku_image',
    sku_quantity: input.skuQuantity,
    template_id: input.templateId,
    // Without references the choice means nothing, and must not make another order of it.
    reference_mode: referenceImageUrls.length > 0 ? input.referenceMode : 'auto',
    aspect_ratio: input.aspectRatio,
  };
  if (model === 'image_gpt_2_5') {
    const fields = {
      ...request,
      ...picture,
      business_mode: wireBusinessMode(input.businessMode),
      resolution,
      product_image_ref: { url: productImageUrl },
      reference_image_refs: referenceImageUrls.map((url) => ({ url })),
    };
    return { ...buildGenerationV2Body(fields, 'quote') };
  }

  if (!LEGACY_MODELS.includes(model)) throw new UserRefusal('不支持的 SKU 图片模型');
  if (model === 'image_vessa2_5' && input.aspectRatio === '4:5')
    throw new UserRefusal('Vessa2.5 不支持 4:5 比例');
  const tier = model === 'image_gpt' ? SKU_SIZE_TIER : resolution;
  if (!['1K', '2K', '4K'].includes(tier)) throw new UserRefusal('SKU 图片分辨率不合法');
  const settings = { ...picture, size_tier: tier };
  return {
    ...request,
    business_mode: input.businessMode,
    urls: [productImageUrl, ...referenceImageUrls],
    product_image_url: productImageUrl,
    reference_image_urls: [...referenceImageUrls],
    ...settings,
    params: {
      ...settings,
      mode: 'sku_image',
      sku_quantity_label: skuPackLabel(input.skuQuantity),
      reference_image_count: referenceImageUrls.length,
    },
  };
}

export type SkuImageApi = Parameters<typeof uploadFiles>[0] & LegacyPageApi;

/** What the request needs of a form. */
type SkuSettings = Pick<
  SkuForm,
  'productFile' | 'referenceFiles' | 'referenceMode' | 'templateId' | 'aspectRatio' | 'model' | 'resolution'
> & { readonly businessMode: BusinessMode };

export const skuFiles = ({ productFile, referenceFiles }: SkuSettings): File[] =>
  productFile ? [productFile, ...referenceFiles] : [];

/** The request for one picture, on the route of its model. `urls` are the addresses of the form's `skuFiles`. */
export function skuRequest(
  form: SkuSettings,
  skuQuantity: number,
  clientRequestId: string,
  [productImageUrl = '', ...referenceImageUrls]: readonly string[],
): RegenerateRequest {
  return {
    submitMethod: form.model === 'image_gpt_2_5' ? 'generation-v2' : 'generation',
    payload: buildSkuImageRequest({
      ...form,
      skuQuantity,
      clientRequestId,
      productImageUrl,
      referenceImageUrls,
    }),
  };
}

/** One picture of the form. */
export interface SkuPicture {
  quantity: number;
  /** See `requestKey`. */
  key: string;
}

export function skuPictures(form: SkuSettings, quantities: readonly number[]): SkuPicture[] {
  const [product, ...references] = skuFiles(form);
  const urls = product ? [fileAddress(product), ...fileAddresses(references)] : [];
  return quantities.map((quantity) => ({
    quantity,
    key: requestKey((id) => skuRequest(form, quantity, id, urls)),
  }));
}
