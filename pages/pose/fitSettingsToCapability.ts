import type { RunnerCapability } from '../tasks/generation-v2/RunnerCapability';

/** Keeps the resolution and ratio where they are offered; else takes the first resolution and 3:4. */
export function fitSettingsToCapability<Settings extends { resolution: string; ratio: string }>(
  settings: Settings,
  options: readonly Pick<
    RunnerCapability['resolutionOptions'][number],
    'value' | 'disabled' | 'ratioOptions'
  >[],
): Settings {
  const offered = options.filter(({ disabled }) => !disabled);
  const choice = offered.find(({ value }) => value === settings.resolution) ?? offered[0];
  if (!choice) return settings;
  const ratios = choice.ratioOptions.map(({ value }) => value);
  const ratio = [settings.ratio, '3:4'].find((wanted) => ratios.includes(wanted)) ?? ratios[0] ?? '3:4';
  return { ...settings, resolution: choice.value, ratio };
}
