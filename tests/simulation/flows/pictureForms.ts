/*
 * Puts six image forms into one flow, so that their requests and histories mix in the same
 * simulated world. Each entry pairs a form factory with the models it may draw from and an upper
 * limit, and some add a kind. The page and workspace pairs tell the shared factories which page to
 * play.
 */
import { batchForm } from '../forms/batchForm';
import { formFlow } from '../forms/formFlow';
import { imagePageForm } from '../forms/imagePageForm';
import { legacyForm } from '../forms/legacyForm';
import { fillClonePage, fillWhitePage } from '../forms/photoPages';
import { workflowForm } from '../forms/workflowForm';

/**
 * The poster and hot clone pages use the same workspace, so only `page` tells them apart.
 */
const poster = { page: 'poster', workspace: 'poster' } as const;
const collage = { page: 'batch', workspace: 'product_main' } as const;
const whiteBackground = { page: 'white', workspace: 'white_bg' } as const;
const hotClone = { page: 'hot_clone', workspace: 'poster' } as const;
const whiteModels = ['image_nanoBanana2', 'image_gpt_2_5'] as const;
const cloneModels = ['image_gpt', 'image_gpt_2_5'] as const;

/** The image pages, all open side by side. */
export const pictureForms = formFlow({ name: 'pictureForms', histories: 800 }, [
  { make: workflowForm(poster), models: ['image_gpt_2_5'], most: 1 },
  { make: workflowForm(collage), models: ['image_gpt_2_5'], most: 1, kind: 'collage' },
  { make: legacyForm, models: ['image_nanoBanana2', 'image_gpt'], most: 3 },
  { make: imagePageForm, models: ['image_nanoBanana2', 'image_gpt', 'image_gpt_2_5'], most: 3 },
  { make: batchForm(whiteBackground, fillWhitePage), models: whiteModels, most: 3, kind: 'batch' },
  { make: batchForm(hotClone, fillClonePage), models: cloneModels, most: 3, kind: 'batch' },
]);
