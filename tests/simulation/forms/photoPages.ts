/*
 * Fills in the white background page and the clone page for a wish, and returns what a batch form
 * needs to read, remember and send the order. Each function lets `takenSettings` settle the
 * settings once, then derives the picture keys, the remembered press and the orders from that same
 * `form`. If one of them used other settings, the keys would no longer match what is sent.
 */
import { surroundings } from '../../../pages/base/surroundings';
import { rememberPress } from '../../../pages/forms/batch/lastPress';
import { type CloneForm, cloneKey } from '../../../pages/image/hot-clone/cloneOrder';
import { prepareClones, sendClones } from '../../../pages/image/hot-clone/sendClones';
import { prepareWhitePhotos, sendWhitePhotos } from '../../../pages/image/white-background/sendWhitePhotos';
import { type WhiteForm, whiteKeys } from '../../../pages/image/white-background/whiteBackgroundOrder';
import { pictureBytes } from '../world/pictureBytes';
import type { FilledBatch } from './batchForm';
import { namePicture } from './pictureNames';
import { takenSettings } from './takenSettings';
import { promptOf, type Wish } from './Wish';

/** The same file each time that it is chosen. */
export const aPhoto = (name: string): File =>
  Object.assign(new File(['x'], name, { type: 'image/png', lastModified: 0 }), {
    // Without the real time that reading a file takes.
    slice: () => ({ arrayBuffer: async () => pictureBytes(name) }),
  }) as File;

/**
 * Passes the key through and registers its readable name on the way: the prompt, a space and the
 * file name.
 */
function namedKey(key: string, wish: Wish, photo: File): string {
  namePicture(key, `${promptOf(wish)} ${photo.name}`);
  return key;
}

/**
 * Called while an order is built, so `orderedAt` is the moment when a route runs, not when the
 * form was filled in.
 */
const press = (outputDir: string) => ({
  outputDir,
  operator: '',
  orderedAt: new Date(surroundings.now()).toISOString(),
});

export function fillWhitePage(wish: Wish): FilledBatch {
  const { model } = wish;
  const isV2 = model === 'image_gpt_2_5';
  const photos = wish.photos.map(aPhoto);
  const place = ['white', 'domestic'] as const;
  // A function of the settings, because `takenSettings` needs the keys of these photos under
  // settings other than the final ones.
  const keysWith = (settings: WhiteForm) => whiteKeys(settings, photos);
  const first: WhiteForm = { businessMode: 'domestic', model, resolution: '1K', wish: promptOf(wish) };
  // A count of 3 enters 2K and a count of 1 enters 4K. Neither is the 1K of `first`, so entered
  // settings can be told from untouched ones.
  const entered = { ...first, resolution: wish.count > 1 ? '2K' : '4K' };
  const form = takenSettings(place, keysWith, wish.made.size > 0, { first, entered });
  const order = (chosen: File[]) => ({ ...form, photos: chosen, ...press('/white') });
  // Each key is made from a single photo, which keeps `keys` and `sources` in the same order and
  // of equal length.
  return {
    sources: photos,
    keys: photos.map((photo) => namedKey(whiteKeys(form, [photo])[0] ?? '', wish, photo)),
    isV2,
    remember: () => rememberPress(place, form, keysWith),
    outputDir: '/white',
    routes: (api) => ({
      legacy: (chosen) => sendWhitePhotos(api, order(chosen)),
      v2: (chosen) => prepareWhitePhotos(api, order(chosen), () => {}),
    }),
  };
}

export function fillClonePage(wish: Wish): FilledBatch {
  const isV2 = wish.model === 'image_gpt_2_5';
  const product = aPhoto('product.png');
  const photos = wish.photos.map(aPhoto);
  const place = ['hot_clone', 'domestic'] as const;
  const keysWith = (settings: CloneForm) => photos.map((photo) => cloneKey(settings, product, photo));
  const first: CloneForm = {
    businessMode: 'domestic',
    model: isV2 ? 'image_gpt_2_5' : 'image_gpt',
    mode: 'multi',
    ratio: '1:1',
    // Only Vessa 3.5 offers a choice.
    resolution: wish.hasOtherSetting && !isV2 ? '2K' : '1K',
    keepsPose: true,
    keepsMood: true,
    wish: promptOf(wish),
  };
  // As on the white page, the entered value differs from `first`: 3:4 for a count of 2, 9:16 for a
  // count of 1, against 1:1.
  const entered = { ...first, ratio: wish.count > 1 ? '3:4' : '9:16' };
  const form = takenSettings(place, keysWith, wish.made.size > 0, { first, entered });
  // `references` holds just the photos chosen for this call, while the product picture is the same
  // in each order and key.
  const order = (references: File[]) => ({
    ...form,
    title: '爆款复刻',
    product,
    references,
    ...press('/clone'),
  });
  return {
    sources: photos,
    keys: photos.map((photo) => namedKey(cloneKey(form, product, photo), wish, photo)),
    isV2,
    remember: () => rememberPress(place, form, keysWith),
    outputDir: '/clone',
    routes: (api) => ({
      legacy: (chosen) => sendClones(api, order(chosen)),
      v2: (chosen) => prepareClones(api, order(chosen)),
    }),
  };
}
