import type { ImageForm } from '../../../pages/image/generation/imageForm';
import { batchForm } from './batchForm';
import { imagePageForm } from './imagePageForm';
import { olderForm } from './olderForm';
import { fillClonePage, fillWhitePage } from './photoPages';
import type { MakeForm } from './SimulatedForm';
import { workflowForm } from './workflowForm';

type Model = ImageForm['model'];

interface Form {
  make: MakeForm;
  models: readonly [Model, ...Model[]];
  /** How many pictures can be asked for at once. */
  most: number;
  /** They come in one picture, which is cut; or each is made of a photo, by a request of its own. */
  kind?: 'collage' | 'batch';
}

const poster = { page: 'poster', workspace: 'poster' } as const;
const collage = { page: 'batch', workspace: 'product_main' } as const;
const whiteBackground = { page: 'white', workspace: 'white_bg' } as const;
const hotClone = { page: 'hot_clone', workspace: 'poster' } as const;
const whiteModels = ['image_nanoBanana2', 'image_gpt_2_5'] as const;
const cloneModels = ['image_gpt', 'image_gpt_2_5'] as const;

/** The pages that users of a simulated client work with, side by side. */
export const forms: readonly [Form, ...Form[]] = [
  { make: workflowForm(poster), models: ['image_gpt_2_5'], most: 1 },
  { make: workflowForm(collage), models: ['image_gpt_2_5'], most: 1, kind: 'collage' },
  { make: olderForm, models: ['image_nanoBanana2', 'image_gpt'], most: 3 },
  { make: imagePageForm, models: ['image_nanoBanana2', 'image_gpt', 'image_gpt_2_5'], most: 3 },
  { make: batchForm(whiteBackground, fillWhitePage), models: whiteModels, most: 3, kind: 'batch' },
  { make: batchForm(hotClone, fillClonePage), models: cloneModels, most: 3, kind: 'batch' },
];
