import { currentAccountScope } from '../../../pages/base/accountScope';
import { type GenerationMode, noMaterials } from '../../../pages/image/workspace/GenerationOrder';
import { GenerationRuns } from '../../../pages/image/workspace/GenerationRuns';
import { formFlow } from '../forms/formFlow';
import { aPhoto } from '../forms/photoPages';
import type { MakeForm } from '../forms/SimulatedForm';
import { promptOf } from '../forms/Wish';

const generationForm =
  (page: GenerationMode): MakeForm =>
  (api) => {
    const actor_user_id = Number(currentAccountScope().accountScope.replace('actor-', ''));
    const runs = new GenerationRuns(api, actor_user_id, page, 'domestic');
    return {
      open: () => void runs.start(),
      close: () => runs.stop(),
      press: (wish) =>
        void runs.run({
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
        }),
      edit() {},
      cancel() {},
    };
  };

/** The collage and the video mode of the generation page. Neither can be replayed, which `collage` stands for. */
export const generationPage = formFlow({ name: 'generationPage', histories: 150 }, [
  { make: generationForm('product'), models: ['image_nanoBanana2'], most: 1, kind: 'collage' },
  { make: generationForm('video'), models: ['image_gpt'], most: 1, kind: 'collage' },
]);
