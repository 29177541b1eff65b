import { createLimiter } from '../base/createLimiter';
import type { RunnerCapability } from '../tasks/generation-v2/RunnerCapability';

/** Sends the batches of one page one after another. A failed batch doesn't stop the next. */
export class SendQueue {
  private readonly limit = createLimiter(1);

  /** Skips the batch when it is no longer current at its turn. */
  enqueue = (isCurrent: () => boolean, send: () => Promise<void>): Promise<void> =>
    this.limit(async () => (isCurrent() ? send() : undefined));
}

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
