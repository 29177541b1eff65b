/*
 * Drives four modes of the generation page as forms that `formFlow` fills with wishes. A press
 * turns its wish into an order and sends it by one of two routes: the quote workflow takes
 * `image_gpt_2_5` where the page has a runner, and `GenerationRuns` takes everything else. Both
 * routes are started and stopped together. The last prompt shown is kept between presses, to
 * notice when a quote no longer fits the form.
 */
import { currentAccountScope } from '../../../pages/base/accountScope';
import {
  type GenerationMode,
  type GenerationOrder,
  noMaterials,
} from '../../../pages/image/workspace/GenerationOrder';
import { GenerationRuns } from '../../../pages/image/workspace/GenerationRuns';
import { generationKey } from '../../../pages/image/workspace/generationRequest';
import { prepareV2Generation } from '../../../pages/image/workspace/prepareV2Generation';
import { prepareV2Result } from '../../../pages/image/workspace/v2GenerationRequest';
import { GenerationV2Workflow } from '../../../pages/tasks/generation-v2/GenerationV2Workflow';
import { formFlow } from '../forms/formFlow';
import { aPhoto } from '../forms/photoPages';
import { namePicture } from '../forms/pictureNames';
import type { MakeForm } from '../forms/SimulatedForm';
import { promptOf, type Wish } from '../forms/Wish';
import { isUnanswered } from '../items/ItemUser';

/** `useGenerationPage` without React. Only posters and detail pages can use Vessa 3.5. */
const generationForm =
  (page: GenerationMode): MakeForm =>
  ({ api: apiClient }) => {
    // Turns a scope such as `actor-12` into the number 12. A scope of another form would give NaN.
    const actor_user_id = Number(currentAccountScope().accountScope.replace('actor-', ''));
    const runs = new GenerationRuns(apiClient, actor_user_id, page, 'domestic');
    // Made once for each form, so the workflow gets the same revision ref each time it asks for
    // the page.
    const options = { draftRevisionRef: { current: 0 }, prepareResult: prepareV2Result };
    const runner =
      page === 'poster' || page === 'detail'
        ? new GenerationV2Workflow({
            apiClient,
            businessMode: 'domestic',
            pendingWorkflow: { page, workspace: page },
            page: () => options,
          })
        : undefined;
    // A video ignores the wish's model and takes its photo as `reference`; the other modes put it
    // under `product`.
    const orderOf = (wish: Wish): GenerationOrder => ({
      page,
      businessMode: 'domestic',
      title: page,
      detailCount: 9,
      model: page === 'video' ? 'video_google_omni' : wish.model,
      prompt: promptOf(wish),
      params: {},
      files: { ...noMaterials, [page === 'video' ? 'reference' : 'product']: [aPhoto('product.png')] },
      outputDir: `/${page}`,
      session: { access_token: 'simulated', actor_user_id },
    });
    let shown = '';
    return {
      waitsFor: isUnanswered,
      open() {
        runs.start();
        runner?.start();
      },
      close() {
        runs.stop();
        runner?.stop();
      },
      press(wish) {
        const order = orderOf(wish);
        // Only a changed prompt drops the quote. Pressing again for the same wish keeps it, and
        // the first press has nothing to drop.
        if (shown && shown !== order.prompt) runner?.invalidateQuote();
        shown = order.prompt;
        // Takes the first resolution on offer, or undefined on a page without a runner. The key
        // and the prepared request must use the same tier.
        const tier = runner?.getState().capability.resolutionOptions[0];
        const key = generationKey(order, tier);
        // The key is tied to its prompt before either route starts.
        namePicture(key, promptOf(wish));
        if (!runner || order.model !== 'image_gpt_2_5') return void runs.run(order);
        // `beginQuote` does not pass through `runs.run`, so the second-click check is made here
        // for this route.
        if (runs.isSecondClick()) return;
        void runner.beginQuote(async () => [await prepareV2Generation(apiClient, order, tier)], {
          asked: [key],
          allowsAnother: true,
        });
      },
      edit: () => runner?.invalidateQuote(),
      cancel: () => void runner?.cancelPending(),
    };
  };

/** The modes of the generation page. Only a poster can be replayed; `collage` marks the others. */
export const generationPage = formFlow({ name: 'generationPage', histories: 150, mostWishes: 3 }, [
  { make: generationForm('product'), models: ['image_nanoBanana2'], most: 1, kind: 'collage' },
  {
    make: generationForm('detail'),
    models: ['image_nanoBanana2', 'image_gpt_2_5'],
    most: 1,
    kind: 'collage',
  },
  { make: generationForm('poster'), models: ['image_gpt', 'image_gpt_2_5'], most: 1 },
  { make: generationForm('video'), models: ['image_gpt'], most: 1, kind: 'collage' },
]);
