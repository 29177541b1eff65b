/*
 * Plays the image page for a simulated user by driving one `ImageGeneration` directly. A press
 * turns the wish into a prompt and hands a filled form to `generate` without awaiting it, so what
 * became of the order is judged from task records, through `waitsFor`.
 */
import { ImageGeneration } from '../../../pages/image/generation/ImageGeneration';
import { firstForm, type ImageForm } from '../../../pages/image/generation/imageForm';
import { isUnsaved } from '../../../pages/tasks/records/GenerationTask';
import { isUnanswered } from '../items/ItemUser';
import type { MakeForm } from './SimulatedForm';
import { promptOf } from './Wish';

/**
 * Laid over the form when the wish has `hasOtherSetting`. A model without an entry gives
 * undefined, which spreads to nothing.
 */
const IGNORED: { readonly [model in ImageForm['model']]?: Partial<ImageForm> } = {
  image_gpt: { resolution: '2K' },
  image_gpt_2_5: { format: 'PNG' },
};

/** The image page's logic, without React. */
export const imagePageForm: MakeForm = ({ api }) => {
  const generation = new ImageGeneration(api, 'domestic');
  let shown = '';
  return {
    // The reply can bring the pictures at once, and name no task.
    waitsFor: (task) => isUnanswered(task) && (isUnsaved(task) || !task.resultImages),
    open: () => generation.start(),
    close: () => generation.stop(),
    press(wish) {
      const { model, count, hasOtherSetting } = wish;
      const prompt = promptOf(wish);
      // Only a different prompt counts as an edit; the first press has nothing to compare with.
      if (shown && shown !== prompt) generation.formChanged();
      shown = prompt;
      void generation.generate({
        form: { ...firstForm, model, prompt, count, ...(hasOtherSetting && IGNORED[model]) },
        images: [],
        outputDir: '/image',
        operator: '',
        estimatedPoints: '',
      });
    },
    edit: () => generation.formChanged(),
    cancel: () => generation.cancelUnsent(),
  };
};
