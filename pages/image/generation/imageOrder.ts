import type { BusinessMode } from '../../../contracts/values/businessMode';
import { imageModelAspectRatio, imageModelDisplayName } from '../../../contracts/values/imageModels';
import { imageSizeForRatio } from '../../../contracts/values/pixelSizes';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import { currentAccountScope } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import type { ImageForm } from './imageForm';
import { imageKey } from './imageRequest';

/** A snapshot of the form at the click. */
export interface ImageOrder {
  readonly form: ImageForm;
  readonly images: readonly ComposerImageRef[];
  readonly outputDir: string;
  readonly operator: string;
  /** Empty while the price isn't known. */
  readonly estimatedPoints: string;
}

/** Sizes that Vessa 3.0 delivers; others follow from the ratio. */
const VESSA_30_SIZES: Readonly<Record<string, string>> = {
  auto: '自动',
  '1:1': '1254x1254',
  '3:4': '1086x1448',
  '4:3': '1448x1086',
  '9:16': '941x1672',
  '16:9': '1672x941',
};

function sizeLabel({ model, ratio, resolution }: ImageForm): string {
  if (model === 'image_gpt') return VESSA_30_SIZES[ratio] ?? imageSizeForRatio('1K', ratio);
  if (model === 'image_gpt_2_5') return imageModelAspectRatio(model, ratio, resolution);
  return `${imageModelDisplayName(model)} ${resolution}`;
}

/** An order's record; its card is shown from the click on. */
export function orderedTask(order: ImageOrder, id: string, businessMode: BusinessMode): GenerationTask {
  const { form, images, outputDir, operator, estimatedPoints } = order;
  const now = isoNow();
  const size = sizeLabel(form);
  const isV2 = form.model === 'image_gpt_2_5';
  return {
    id,
    storageAccountScope: currentAccountScope().accountScope,
    businessMode,
    page: 'multi_image',
    workspace: workspaceLabel('图片生成'),
    title: '图片生成',
    operator,
    selectedClientModel: form.model,
    outputCount: String(form.count),
    outputDir,
    targetOutputSize: size,
    estimatedPoints,
    status: '上传素材',
    progress: 20,
    message: images.length > 0 ? '正在上传素材' : '正在提交任务',
    details: {
      模型: isV2 ? 'Vessa3.5' : imageModelDisplayName(form.model),
      清晰度: form.resolution,
      比例: form.ratio,
      分辨率: isV2 ? `${form.resolution} · ${size}` : size,
      上传图片: `${images.length} 张`,
      图片引用: images.map(({ label }) => label).join('、') || '-',
      pictureKey: imageKey(order, businessMode),
    },
    createdAt: now,
    updatedAt: now,
  };
}
