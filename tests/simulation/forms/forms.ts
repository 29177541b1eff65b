import type { ImageForm } from '../../../pages/image/imageForm';
import { imagePageForm } from './imagePageForm';
import { olderForm } from './olderForm';
import type { MakeForm } from './SimulatedForm';
import { workflowForm } from './workflowForm';

type Model = ImageForm['model'];

/** The pages that users of a simulated client work with, side by side. */
export const forms: readonly [Form, ...Form[]] = [
  { make: workflowForm({ page: 'poster', workspace: 'poster' }), models: ['image_gpt_2_5'], most: 1 },
  {
    make: workflowForm({ page: 'batch', workspace: 'product_main' }),
    models: ['image_gpt_2_5'],
    most: 1,
    isCollage: true,
  },
  { make: olderForm, models: ['image_nanoBanana2', 'image_gpt'], most: 3 },
  { make: imagePageForm, models: ['image_nanoBanana2', 'image_gpt', 'image_gpt_2_5'], most: 3 },
];

interface Form {
  make: MakeForm;
  models: readonly [Model, ...Model[]];
  /** How many pictures can be asked for at once. */
  most: number;
  /** They come in one picture, which is cut. */
  isCollage?: boolean;
}
