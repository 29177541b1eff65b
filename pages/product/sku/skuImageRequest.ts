import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import { type BusinessMode, wireBusinessMode } from '../../../contracts/values/businessMode';
import type { PlainRecord } from '../../../contracts/values/records';
import type { uploadFiles } from '../../api/uploads/uploads';
import { type LegacyPageApi, submitLegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import type { TaskStatus } from '../../tasks/records/requestStage';
import type { SharedUploads } from '../createSharedUploads';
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
    aspect_ratio: input.aspectRatio,
  };
  if (model === 'image_gpt_2_5') {
    const fields = {
      ...request,
      ...picture,
      business_mode: wireBusinessMode(input.businessMode),
      resolution,
      reference_mode: input.referenceMode,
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
  const settings = {
    ...picture,
    reference_mode: referenceImageUrls.length > 0 ? input.referenceMode : 'auto',
    size_tier: tier,
  };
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

interface SkuImageTaskOptions extends SkuImageChoice {
  apiClient: SkuImageApi;
  /** Shared by all quantities of a run. */
  upload: SharedUploads;
  /** The record as it stands at the click. It gives the request its id, business mode and output folder. */
  task: GenerationTask;
  productFile: File;
  referenceFiles: readonly File[];
  baseName?: string;
  subDirs?: string[];
  onStage?(text: string): void;
}

/**
 * Uploads, submits, follows and saves one SKU picture on the legacy route. The promises give the outcome; task id,
 * points and saved files are in the stored record.
 */
export function runSkuImageTask(options: SkuImageTaskOptions) {
  const {
    apiClient: api,
    upload,
    task,
    productFile,
    referenceFiles,
    baseName = 'sku_image',
    subDirs,
  } = options;
  const stage = (status: TaskStatus, progress: number, message: string) => {
    options.onStage?.(message);
    return { status, progress, message };
  };
  return submitLegacyPageRequest({
    api,
    task,
    files: { baseName, subDirs },
    async prepare(say) {
      say(stage('上传素材', 20, '正在上传商品图'));
      const productImageUrl = await upload(productFile, 'product');
      if (referenceFiles.length > 0) say(stage('上传素材', 25, '正在上传参考风格图'));
      const referenceImageUrls = await Promise.all(referenceFiles.map((file) => upload(file, 'reference')));
      say(stage('提交中', 35, '正在提交 SKU 图片任务'));
      const { id: clientRequestId, businessMode } = task;
      return buildSkuImageRequest({
        ...options,
        businessMode,
        clientRequestId,
        productImageUrl,
        referenceImageUrls,
      });
    },
    words: {
      accepted: () => stage('生成中', 55, '正在等待服务端生成'),
      saving: () => stage('保存中', 95, '正在保存 SKU 图片'),
      noResultYet: '服务端已完成，但未返回图片链接',
    },
  });
}
