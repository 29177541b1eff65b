import {
  type ImageModelId,
  imageModelDisplayName,
  imageModelRatioOptions,
  imageModelResolutionOptions,
  validateImageModelSelection,
} from '../../contracts/values/imageModels';
import type { ComposerOption } from '../forms/composer/ComposerSelectField';
import type { RunnerCapability } from '../tasks/RunnerCapability';
import type { ImageForm } from './imageForm';

/** What the form offers now. What can't be chosen stands there too, with the reason. */
export interface ImageChoices {
  modelOptions: readonly ComposerOption[];
  resolutionOptions: readonly ComposerOption[];
  ratioOptions: readonly ComposerOption[];
  /** The chosen values don't go together. */
  error: string;
  /** Why nothing can be asked of the chosen model at the moment. */
  obstacle: string;
}

const withReason = (label: string, reason: string): string => (reason ? `${label}（${reason}）` : label);

/** A list without what it can't give: each entry carries the same reason. */
const closed = (options: readonly ComposerOption[], reason: string): readonly ComposerOption[] =>
  reason ? options.map((option) => ({ ...option, disabled: true, note: reason })) : options;

export const countOptions: readonly ComposerOption[] = Array.from({ length: 10 }, (_, index) => ({
  value: String(index + 1),
  label: `${index + 1} 张`,
}));

const NO_OTHER_FORMAT = '暂不支持选择输出格式';

export const formatOptions: readonly ComposerOption[] = ['JPEG', 'PNG', 'WEBP'].map((format) => ({
  value: format,
  label: format === 'JPEG' ? format : withReason(format, NO_OTHER_FORMAT),
  disabled: true,
  note: NO_OTHER_FORMAT,
}));

type Selection = Pick<ImageForm, 'model' | 'ratio' | 'resolution'>;

/** Only Vessa 3.5 depends on what the service says it offers; the limits of the older models are known. */
export function imageChoices(selection: Selection, vessa35: RunnerCapability): ImageChoices {
  const { model, ratio, resolution } = selection;
  const check = validateImageModelSelection(model, { ratio, resolution });
  const choices = {
    modelOptions: modelOptions(vessa35.available ? '' : vessa35.message),
    error: check.ok ? '' : check.error,
  };
  if (model !== 'image_gpt_2_5') {
    return {
      ...choices,
      resolutionOptions: imageModelResolutionOptions(model),
      ratioOptions: imageModelRatioOptions(model, resolution),
      obstacle: '',
    };
  }
  const tier = vessa35.resolutionOptions.find((option) => option.value === resolution);
  const obstacle = vessa35.available && tier ? tier.disabledReason : vessa35.message;
  const ratios = tier?.ratioOptions ?? imageModelRatioOptions(model, resolution);
  const isOffered = ratios.some((option) => option.value === ratio);
  const foreign = { value: ratio, label: `${ratio}（当前档位不支持）`, disabled: true };
  return {
    ...choices,
    resolutionOptions: resolutionOptions(vessa35),
    ratioOptions: [...(isOffered ? [] : [foreign]), ...closed(ratios, obstacle)],
    obstacle,
  };
}

const MODELS: readonly ImageModelId[] = [
  ...(['image_nanoBanana2', 'image_nanoBanana2_1', 'image_vessa2_5', 'image_gpt', 'image_gpt_2_5'] as const),
];

const modelOptions = (vessa35Obstacle: string): ComposerOption[] =>
  MODELS.map((value) => {
    const label = imageModelDisplayName(value);
    return value === 'image_gpt_2_5' && vessa35Obstacle
      ? { value, label: withReason(label, vessa35Obstacle), disabled: true, note: vessa35Obstacle }
      : { value, label };
  });

function resolutionOptions({ resolutionOptions: tiers, message }: RunnerCapability): ComposerOption[] {
  if (tiers.length === 0) return [{ value: '1K', label: '1K', disabled: true, note: message }];
  return tiers.map(({ value, label, disabled, disabledReason }) => ({
    value,
    label: withReason(label, disabledReason),
    disabled,
    note: disabledReason,
  }));
}
