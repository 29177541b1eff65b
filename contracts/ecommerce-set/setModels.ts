/*
 * Holds which models, ratios, resolutions and formats an image set can use. `parseSetCapabilities`
 * turns the service's reply into limits per model, and `setRatiosForModel` combines these with the
 * fixed rules of single models. A model without parsed limits falls back to the full ratio list.
 */
import { isEcommerceSetCount } from '../legacy/ecommerceSetBodies';
import { imageModelDisplayName, vessa25RatioOptions } from '../values/imageModels';
import { asPlainObject } from '../values/records';

export const SET_RATIOS: readonly string[] = ['1:1', '4:3', '3:4', '4:5', '9:16', '16:9'];
/** All that Vessa 3.5 offers for sets, and all that Vessa 2.1 and 2.5 can analyse. */
export const NARROW_SET_RATIOS: readonly string[] = ['1:1', '4:5', '3:4'];
const SET_RESOLUTIONS: readonly string[] = ['1K', '2K', '4K'];
export const SET_FORMATS = ['jpeg', 'png'] as const;
export type SetFormat = (typeof SET_FORMATS)[number];

export const SET_MODELS = [
  'image_gpt',
  'image_gpt_2_5',
  'image_nanoBanana2',
  'image_nanoBanana2_1',
  'image_vessa2_5',
] as const;
export type SetModel = (typeof SET_MODELS)[number];

export const isSetModel = (value: unknown): value is SetModel => SET_MODELS.some((model) => model === value);

/**
 * A name that is no set model is returned as it stands.
 */
export const imageSetModelLabel = (model: string): string =>
  isSetModel(model) ? imageModelDisplayName(model) : model;

export const resolutionsForModel = (model: SetModel): readonly string[] =>
  model === 'image_gpt' || model === 'image_gpt_2_5' ? ['1K'] : SET_RESOLUTIONS;

/** The other models decide about the format of their pictures. */
export const choosesFormat = (model: SetModel): boolean =>
  model === 'image_gpt' || model === 'image_nanoBanana2';

/** A model without an entry uses the defaults. */
export type EcommerceSetCapabilities = { [Model in SetModel]?: { counts: number[]; ratios: string[] } };

/**
 * Accepts a non-empty array whose entries all pass `isEntry` and don't repeat. The order is free,
 * so [6, 2] passes and [4, 4, 6] fails.
 */
const isDistinctList = <Entry>(value: unknown, isEntry: (entry: Entry) => boolean): value is Entry[] =>
  Array.isArray(value) && value.length > 0 && value.every(isEntry) && new Set(value).size === value.length;

export function parseSetCapabilities(reply: unknown): EcommerceSetCapabilities {
  const models = asPlainObject(asPlainObject(reply).models);
  const capabilities: EcommerceSetCapabilities = {};
  // Entries for other models in the reply are ignored.
  for (const model of ['image_gpt', 'image_nanoBanana2'] as const) {
    const { available, allowed_counts: counts, allowed_ratios: ratios } = asPlainObject(models[model]);
    // Empty lists are not the same as a missing entry: `??` in `setRatiosForModel` keeps an empty
    // list, so the model offers no ratio instead of all of them.
    if (available === false) capabilities[model] = { counts: [], ratios: [] };
    else if (
      isDistinctList<number>(counts, isEcommerceSetCount) &&
      isDistinctList<string>(ratios, (ratio) => SET_RATIOS.includes(ratio))
    ) {
      // `toSorted` copies, so the reply keeps its own order. If either list is invalid the model
      // gets no entry at all, never half of one.
      capabilities[model] = { counts: counts.toSorted((a, b) => a - b), ratios };
    }
  }
  return capabilities;
}

export function setRatiosForModel(
  model: SetModel,
  capabilities: EcommerceSetCapabilities,
): readonly string[] {
  if (model === 'image_gpt_2_5') return NARROW_SET_RATIOS;
  // Filtering `SET_RATIOS` keeps its order and leaves out ratios that sets don't know.
  if (model === 'image_vessa2_5') return SET_RATIOS.filter((ratio) => vessa25RatioOptions.includes(ratio));
  return capabilities[model]?.ratios ?? SET_RATIOS;
}
