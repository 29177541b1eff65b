import { surroundings } from '../../../pages/base/surroundings';
import { type CloneForm, cloneDraftKey, cloneKey } from '../../../pages/image/hot-clone/cloneOrder';
import { prepareClones, sendClones } from '../../../pages/image/hot-clone/sendClones';
import { prepareWhitePhotos, sendWhitePhotos } from '../../../pages/image/white-background/sendWhitePhotos';
import {
  photoKey,
  type WhiteForm,
  whiteDraftKey,
} from '../../../pages/image/white-background/whiteBackgroundOrder';
import type { FilledBatch } from './batchForm';
import { promptOf, type Wish } from './Wish';

export const aPhoto = (name: string): File =>
  Object.assign(new File([], name, { type: 'image/png', lastModified: 0 }), {
    // Without the real time that reading a file takes.
    slice: () => ({ arrayBuffer: async () => new ArrayBuffer(0) }),
  }) as File;

const press = (outputDir: string) => ({
  outputDir,
  operator: '',
  orderedAt: new Date(surroundings.now()).toISOString(),
});

export function fillWhitePage(wish: Wish): FilledBatch {
  const { model } = wish;
  const isV2 = model === 'image_gpt_2_5';
  const form: WhiteForm = {
    businessMode: 'domestic',
    model,
    resolution: isV2 ? '1K' : '2K',
    wish: promptOf(wish),
  };
  const photos = wish.photos.map(aPhoto);
  const draftKey = whiteDraftKey(form, photos);
  const order = (chosen: File[]) => ({ ...form, photos: chosen, ...press('/white') });
  return {
    sources: photos,
    keyOf: (photo) => photoKey(form, photo),
    draftKey: isV2 ? draftKey : undefined,
    routes: (api) => ({
      legacy: (chosen) => sendWhitePhotos(api, order(chosen)),
      v2: (chosen) => prepareWhitePhotos(api, order(chosen), { draftKey, onUploaded() {} }),
    }),
  };
}

export function fillClonePage(wish: Wish): FilledBatch {
  const isV2 = wish.model === 'image_gpt_2_5';
  const form: CloneForm = {
    businessMode: 'domestic',
    model: isV2 ? 'image_gpt_2_5' : 'image_gpt',
    mode: 'multi',
    ratio: '1:1',
    resolution: '1K',
    keepsPose: true,
    keepsMood: true,
    wish: promptOf(wish),
  };
  const product = aPhoto('product.png');
  const photos = wish.photos.map(aPhoto);
  const draftKey = cloneDraftKey(form, product, photos);
  const order = (references: File[]) => ({
    ...form,
    title: '爆款复刻',
    product,
    references,
    ...press('/clone'),
  });
  return {
    sources: photos,
    keyOf: (photo) => cloneKey(form, product, photo),
    draftKey: isV2 ? draftKey : undefined,
    routes: (api) => ({
      legacy: (chosen) => sendClones(api, order(chosen)),
      v2: (chosen) => prepareClones(api, order(chosen), { draftKey, isWanted: () => true }),
    }),
  };
}
