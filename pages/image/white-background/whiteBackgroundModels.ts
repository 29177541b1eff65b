import {
  type ImageModelId,
  imageModelOptions,
  imageModelResolutionOptions,
  normalizeImageModelSelection,
  vessa21ImageModelOption,
  vessa25ImageModelOption,
} from '../../../contracts/values/imageModels';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';

const [first, ...others] = imageModelOptions;

export const WHITE_BG_MODEL_OPTIONS = [
  ...(first ? [first] : []),
  vessa21ImageModelOption,
  vessa25ImageModelOption,
  ...others,
];

/** These two make white backgrounds in one size. */
export const hasFixedSize = (model: ImageModelId): boolean =>
  model === 'image_nanoBanana2_1' || model === 'image_vessa2_5';

export const whiteResolutionOptions = (model: ImageModelId) =>
  hasFixedSize(model) ? [{ value: '2K', label: '2K' }] : imageModelResolutionOptions(model);

/**
 * The resolution of a model after the user has switched to it: the same one where the model has it. Without a
 * capability, also one that the service doesn't offer at the moment.
 */
export function resolutionForModel(
  model: ImageModelId,
  current: string,
  capability?: Pick<RunnerCapability, 'resolutionOptions'>,
): string {
  if (hasFixedSize(model)) return '2K';
  const { resolution } = normalizeImageModelSelection(model, { ratio: '1:1', resolution: current });
  if (model !== 'image_gpt_2_5' || !capability) return resolution;
  const offered = capability.resolutionOptions
    .filter(({ disabled }) => !disabled)
    .map(({ value }) => value as string);
  return offered.includes(resolution) ? resolution : (offered[0] ?? resolution);
}
