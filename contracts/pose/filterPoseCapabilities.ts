/*
 * Narrows the capabilities the service reports to what this client can request. Each model is
 * mapped to a catalogue model, whose tiers and ratios, together with the counts of the mode, cut
 * down its options; options that then differ only in ratios are merged, and models left with none
 * disappear. The same id map also supplies the tier names for option labels, and the count choices
 * shown to users are kept apart from the counts sent.
 */
import { imageModelRatioOptions, imageModelResolutionOptions } from '../values/imageModels';
import type { PoseChangeMode } from './PoseTask';
import type { PoseCapabilities, PoseModel, PoseModelOption } from './poseRequests';

/** The models that pose changes can use, and the catalogue model whose tiers and ratios bound each. */
const POSE_MODEL_CATALOGUE_IDS = new Map([
  ['image_nanoBanana2', 'image_nanoBanana2'],
  ['image_nanoBanana2_1', 'image_nanoBanana2'],
  ['image_gpt', 'image_gpt'],
  ['image_gpt_2_5', 'image_gpt_2_5'],
  ['image_vessa2_5', 'image_vessa2_5'],
]);

const POSE_RATIOS_GPT = ['1:1', '16:9', '9:16', '4:3', '3:4', '3:2', '2:3', '21:9'];
/**
 * Shared by both nanoBanana2 ids, because limits are looked up by catalogue id.
 */
const POSE_RATIOS_NANOBANANA2 = [...POSE_RATIOS_GPT, '5:4', '4:5'];
/**
 * A catalogue model without an entry is bound by its catalogue ratios alone.
 */
const FURTHER_RATIO_LIMITS = new Map([
  ['image_gpt', POSE_RATIOS_GPT],
  ['image_nanoBanana2', POSE_RATIOS_NANOBANANA2],
]);

/**
 * Drops duplicates and keeps the order of the first list, not of the allowed one.
 */
const keepOnly = <Value>(values: readonly Value[], allowed: readonly Value[]) =>
  [...new Set(values)].filter((value) => allowed.includes(value));

/**
 * An option that loses all its ratios or all its counts is skipped, since no request could match
 * it.
 */
function usableOptions({ modelId, options }: PoseModel, mode: PoseChangeMode): PoseModelOption[] {
  const catalogueId = POSE_MODEL_CATALOGUE_IDS.get(modelId) ?? '';
  const tiers = imageModelResolutionOptions(catalogueId).map(({ value }) => value);
  const merged = new Map<string, PoseModelOption>();
  for (const option of options.filter(({ sizeTier }) => tiers.includes(sizeTier))) {
    const known = imageModelRatioOptions(catalogueId, option.sizeTier).map(({ value }) => value);
    const aspectRatios = keepOnly(
      option.aspectRatios,
      keepOnly(known, FURTHER_RATIO_LIMITS.get(catalogueId) ?? known),
    );
    const countValues = keepOnly(option.countValues, mode === 'text' ? [1, 2, 3, 4] : [1]);
    if (aspectRatios.length === 0 || countValues.length === 0) continue;
    // Sorts a copy, so that counts 2,3 and 3,2 share a key while the option keeps its own order. A
    // standard 2K option for one output gets the key "standard,2K,1".
    const key = [option.generationMode, option.sizeTier, ...[...countValues].sort()].join();
    const first = merged.get(key) ?? { ...option, aspectRatios, countValues };
    // Ratios join in order of first appearance: 1:1 from one option, then 3:4 and 1:1 from the
    // next, give 1:1, 3:4. The other fields come from the first option.
    merged.set(key, { ...first, aspectRatios: [...new Set([...first.aspectRatios, ...aspectRatios])] });
  }
  return [...merged.values()];
}

/** Keeps only the models, tiers, ratios and counts that this client can request. */
export const filterPoseCapabilities = (capabilities: PoseCapabilities): PoseCapabilities => ({
  ...capabilities,
  models: capabilities.models
    .map((model) => ({ ...model, options: usableOptions(model, capabilities.mode) }))
    .filter(({ options }) => options.length > 0),
});

/**
 * How many outputs a user may pick, which can exceed the count in one request: smart offers up to
 * 5 although its requests carry 1.
 */
const COUNT_CHOICES = { smart: [1, 2, 3, 4, 5], text: [1, 2, 3, 4], image: [1] };

/** Several outputs are always sent as several requests of one. */
export const poseCountChoices = (mode: PoseChangeMode, countValues: readonly number[]): readonly number[] =>
  countValues.includes(1) ? COUNT_CHOICES[mode] : [];

/**
 * Falls back to the raw tier when the catalogue has no label for it.
 */
export function poseOptionLabel(modelId: string, { sizeTier, generationMode }: PoseModelOption): string {
  const tiers = imageModelResolutionOptions(POSE_MODEL_CATALOGUE_IDS.get(modelId));
  const label = tiers.find(({ value }) => value === sizeTier)?.label ?? sizeTier;
  return generationMode === 'pro' ? `专业 · ${label}` : label;
}
