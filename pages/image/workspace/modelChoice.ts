import { defaultImageModelForPage, productRatiosForModel } from '../../../contracts/values/imageModels';
import type { GenerationMode } from './GenerationOrder';

/** The image model, with the ratio of the poster mode and the resolution of the poster mode and of Vessa 3.5. */
export interface ModelChoice {
  readonly model: string;
  readonly ratio: string;
  readonly resolution: string;
  /** The resolution before Vessa 3.5 was chosen; it returns with the next model that keeps its resolution. */
  readonly earlierResolution: string;
}

export const firstModelChoice = (page: GenerationMode): ModelChoice => ({
  model: defaultImageModelForPage(page),
  ratio: '9:16',
  resolution: '4K',
  earlierResolution: '4K',
});

export const posterRatios = (model: string): readonly string[] =>
  model === 'image_nanoBanana2' ? ['1:1', '3:4', '4:5', '9:16'] : productRatiosForModel(model);

/** The models that start at a resolution of their own. */
export const DEFAULT_RESOLUTIONS: Readonly<Record<string, string>> = {
  image_gpt: '1K',
  image_nanoBanana2_1: '1K',
  image_vessa2_5: '2K',
};

export function changeImageModel(choice: ModelChoice, model: string): ModelChoice {
  if (model === choice.model) return choice;
  if (model === 'image_gpt_2_5')
    return { ...choice, model, resolution: '1K', earlierResolution: choice.resolution };
  const kept = choice.model === 'image_gpt_2_5' ? choice.earlierResolution : choice.resolution;
  return {
    ...choice,
    model,
    resolution: DEFAULT_RESOLUTIONS[model] ?? kept,
    ratio: posterRatios(model).includes(choice.ratio) ? choice.ratio : '9:16',
  };
}
