import { type ImageModelId, normalizeImageModelSelection } from '../../../contracts/values/imageModels';
import type { GenerationTask } from '../../tasks/records/GenerationTask';

/** What the user chooses for the next pictures. The reference pictures stay with the composer. */
export interface ImageForm {
  readonly model: ImageModelId;
  readonly ratio: string;
  readonly resolution: string;
  readonly format: string;
  readonly count: number;
  readonly prompt: string;
}

export const firstForm: ImageForm = {
  model: 'image_nanoBanana2',
  ratio: '1:1',
  resolution: '1K',
  format: 'JPEG',
  count: 1,
  prompt: '',
};

/** These models start at their own default resolution, whatever was chosen before. */
const FIRST_RESOLUTIONS: { readonly [model in ImageModelId]?: string } = {
  image_nanoBanana2_1: '1K',
  image_vessa2_5: '2K',
  image_gpt_2_5: '1K',
};

/** The form after a model switch: choices that the new model also offers are kept. */
export function withModel(form: ImageForm, model: ImageModelId): ImageForm {
  if (model === form.model) return form;
  const { ratio, resolution } = form;
  const wanted = { ratio, resolution: FIRST_RESOLUTIONS[model] ?? resolution };
  return { ...form, ...normalizeImageModelSelection(model, wanted) };
}

/** The choices that a request to Vessa 3.5 was made with. */
export const vessa35Choices = ({ details, outputCount }: GenerationTask): Partial<ImageForm> => ({
  model: 'image_gpt_2_5',
  ratio: details?.比例 ?? firstForm.ratio,
  resolution: details?.清晰度 ?? firstForm.resolution,
  count: Number(outputCount) || 1,
});
