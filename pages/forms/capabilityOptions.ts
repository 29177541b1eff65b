import type { GenerationV2ResolutionOption } from '../../contracts/generation-v2/capabilityOptions';
import { imageModelRatioOptions, type ValueOption } from '../../contracts/values/imageModels';
import type { RunnerCapability } from '../tasks/generation-v2/RunnerCapability';
import type { SelectOption } from '../ui/selectOptions';

/** Options for the v2 image model, from the service's current capabilities. */

export const capabilityTier = (
  { resolutionOptions }: RunnerCapability,
  resolution: string,
): GenerationV2ResolutionOption | undefined => resolutionOptions.find(({ value }) => value === resolution);

/** Why no picture of this resolution can be made now; empty when it can. */
export function capabilityObstacle(capability: RunnerCapability, resolution: string): string {
  const tier = capabilityTier(capability, resolution);
  if (tier?.disabledReason) return tier.disabledReason;
  if (!capability.available) return capability.message;
  return tier ? '' : '当前工作流不支持所选分辨率，请重新选择';
}

/** Unavailable tiers are listed with their reason; the chosen one stays listed even when no longer offered. */
export function capabilityResolutionOptions(
  { resolutionOptions }: RunnerCapability,
  resolution: string,
): SelectOption[] {
  const options = resolutionOptions.map(({ value, label, disabled, disabledReason }) => ({
    value,
    label: disabled ? `${label}（${disabledReason}）` : label,
    disabled,
  }));
  return withChosen(options, resolution, resolution);
}

export function capabilityRatioOptions(
  capability: RunnerCapability,
  { resolution, ratio }: { resolution: string; ratio: string },
  unsupported = '当前档位不支持',
): SelectOption[] {
  const tier = capabilityTier(capability, resolution);
  const ratios: readonly ValueOption[] =
    tier?.ratioOptions ?? imageModelRatioOptions('image_gpt_2_5', resolution);
  const disabled = !tier || tier.disabled;
  const options = ratios.map((option) => ({ ...option, disabled }));
  return withChosen(options, ratio, `${ratio}（${unsupported}）`);
}

const withChosen = (options: SelectOption[], value: string, label: string): SelectOption[] =>
  options.some((option) => option.value === value) ? options : [{ value, label, disabled: true }, ...options];
