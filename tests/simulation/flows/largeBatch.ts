import { batchForm } from '../forms/batchForm';
import { formFlow } from '../forms/formFlow';
import { fillWhitePage } from '../forms/photoPages';

const make = batchForm({ page: 'white', workspace: 'white_bg' }, fillWhitePage);

/** One batch with more photos than the task list keeps records. `pictureForms` plays the same page with few. */
export const largeBatch = formFlow({ name: 'largeBatch', histories: 3, countsAs: 100, mostWishes: 1 }, [
  { make, models: ['image_nanoBanana2'], least: 125, most: 135, kind: 'batch' },
]);
