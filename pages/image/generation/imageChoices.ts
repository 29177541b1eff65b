import {
  type ImageModelId,
  imageModelDisplayName,
  imageModelRatioOptions,
  imageModelResolutionOptions,
  validateImageModelSelection,
} from '../../../contracts/values/imageModels';
import {
  capabilityObstacle,
  capabilityRatioOptions,
  capabilityResolutionOptions,
} from '../../forms/capabilityOptions';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import type { SelectOption } from '../../ui/selectOptions';
import type { ImageForm } from './imageForm';

/** The form's current options. Unavailable ones are listed with their reason. */
export interface ImageChoices {
  modelOptions: readonly SelectOption[];
  resolutionOptions: readonly SelectOption[];
  ratioOptions: readonly SelectOption[];
  /** Why the chosen values are incompatible. */
  error: string;
  /** Why the chosen model is unavailable. */
  obstacle: string;
}

export const countOptions: readonly SelectOption[] = Array.from({ length: 10 }, (_, index) => ({
  value: String(index + 1),
  label: `${index + 1} 张`,
}));

export const formatOptions: readonly SelectOption[] = ['JPEG', 'PNG', 'WEBP'].map((format) => ({
  value: format,
  label: format === 'JPEG' ? format : `${format}（暂不支持选择输出格式）`,
  disabled: true,
}));

type Selection = Pick<ImageForm, 'model' | 'ratio' | 'resolution'>;

/** Only Vessa 3.5 depends on the service's capabilities; the legacy models have fixed limits. */
export function imageChoices(selection: Selection, vessa35: RunnerCapability): ImageChoices {
  const { model, resolution } = selection;
  const check = validateImageModelSelection(model, selection);
  const choices = { modelOptions: modelOptions(vessa35), error: check.ok ? '' : check.error };
  return model === 'image_gpt_2_5'
    ? {
        ...choices,
        resolutionOptions: capabilityResolutionOptions(vessa35, resolution),
        ratioOptions: capabilityRatioOptions(vessa35, selection),
        obstacle: capabilityObstacle(vessa35, resolution),
      }
    : {
        ...choices,
        resolutionOptions: imageModelResolutionOptions(model),
        ratioOptions: imageModelRatioOptions(model, resolution),
        obstacle: '',
      };
}

const MODELS: readonly ImageModelId[] = [
  'image_nanoBanana2',
  'image_nanoBanana2_1',
  'image_vessa2_5',
  'image_gpt',
  'image_gpt_2_5',
];

const modelOptions = ({ available, message }: RunnerCapability): SelectOption[] =>
  MODELS.map((value) => {
    const label = imageModelDisplayName(value);
    return value === 'image_gpt_2_5' && !available
      ? { value, label: `${label}（${message}）`, disabled: true }
      : { value, label };
  });
