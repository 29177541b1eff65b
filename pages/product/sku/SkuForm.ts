import {
  type ImageModelId,
  imageModelAspectRatio,
  imageModelRatioOptions,
  validateImageModelSelection,
} from '../../../contracts/values/imageModels';
import { capabilityTier } from '../../forms/capabilityOptions';
import type { Missing } from '../../forms/useMissingField';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import { effectiveSkuQuantities, SKU_MAX_QUANTITY, SKU_RATIOS, SKU_SIZE_TIER } from './skuPresets';

export interface SkuForm {
  readonly productFile?: File;
  readonly referenceFiles: readonly File[];
  readonly referenceMode: string;
  readonly presets: readonly number[];
  readonly hasCustom: boolean;
  /** As typed. */
  readonly custom: string;
  readonly templateId: string;
  readonly aspectRatio: string;
  readonly model: ImageModelId;
  readonly resolution: string;
  readonly outputDir: string;
}

export const emptySkuForm: SkuForm = {
  referenceFiles: [],
  referenceMode: 'auto',
  presets: [1],
  hasCustom: false,
  custom: '1',
  templateId: 'minimal_premium',
  aspectRatio: '1:1',
  model: 'image_gpt',
  resolution: SKU_SIZE_TIER,
  outputDir: '',
};

export const skuQuantities = ({
  presets,
  hasCustom,
  custom,
}: Pick<SkuForm, 'presets' | 'hasCustom' | 'custom'>): number[] =>
  effectiveSkuQuantities(hasCustom ? [...presets, custom] : presets);

export const SKU_UNDER_WAY = '这份 SKU 任务正在处理，结果会自动更新';

export const skuModelChange = (model: ImageModelId): Partial<SkuForm> => ({
  model,
  resolution: model === 'image_vessa2_5' ? '2K' : SKU_SIZE_TIER,
  aspectRatio: '1:1',
});

export function skuRatios(
  { model, resolution }: Pick<SkuForm, 'model' | 'resolution'>,
  capability: RunnerCapability,
): readonly string[] {
  if (model === 'image_vessa2_5') return SKU_RATIOS.filter((ratio) => ratio !== '4:5');
  if (model !== 'image_gpt_2_5') return SKU_RATIOS;
  const options =
    capabilityTier(capability, resolution)?.ratioOptions ?? imageModelRatioOptions(model, resolution);
  return options.map(({ value }) => value);
}

/** The first field that still has to be filled in. */
export function missingSkuField(form: SkuForm): Missing | undefined {
  const custom = Number(form.custom);
  const isV2 = form.model === 'image_gpt_2_5';
  if (!form.productFile) return { text: '请先上传商品图', field: 'product' };
  if (skuQuantities(form).length === 0) return { text: '请至少选择一个 SKU 数量', field: 'quantity' };
  if (isV2 && !form.outputDir.trim()) return { text: '请先选择保存目录', field: 'folder' };
  if (isV2 && form.hasCustom && !(Number.isInteger(custom) && custom >= 1 && custom <= SKU_MAX_QUANTITY))
    return { text: 'SKU 自定义数量必须为 1–12 的整数', field: 'custom' };
  return undefined;
}

/** Why the model can't make what is chosen; empty when it can. */
export function skuFormRefusal(form: SkuForm, capability: RunnerCapability): string {
  const { model, resolution, aspectRatio: ratio } = form;
  if (model === 'image_gpt' && resolution !== SKU_SIZE_TIER) return 'Vessa3.0 SKU 仅支持 1K';
  if (model === 'image_vessa2_5' && ratio === '4:5') return 'Vessa2.5 不支持 4:5 比例';
  if (model !== 'image_gpt_2_5') return '';

  const tier = capabilityTier(capability, resolution);
  if (!tier || tier.disabled) return tier?.disabledReason || '所选分辨率尚未开放';
  const selection = validateImageModelSelection(model, { ratio, resolution });
  if (!selection.ok) return selection.error;
  const isRegistered = tier.aspectRatioSizes[ratio] === imageModelAspectRatio(model, ratio, resolution);
  return isRegistered ? '' : '当前档位不支持所选比例，请重新选择比例';
}
