import { emptySkuForm, skuModelChange } from '../../../pages/product/sku/SkuForm';
import { type SkuOrder, skuRoutes } from '../../../pages/product/sku/sendSkuImages';
import { skuPictures } from '../../../pages/product/sku/skuImageRequest';
import { aPhoto } from '../forms/photoPages';
import { isRunning, isUnanswered } from '../items/ItemUser';
import { itemFlow } from '../items/itemFlow';
import { startPress } from '../items/startPress';
import { startRunner } from '../items/startRunner';

/** One picture for each pack quantity, on either route. */
export const skuImages = itemFlow({ name: 'skuImages', histories: 60 }, ({ chance }) => {
  const model = chance.pick(['image_gpt', 'image_nanoBanana2', 'image_gpt_2_5', 'image_gpt_2_5'] as const);
  const isV2 = model === 'image_gpt_2_5';
  return {
    items: ['1', '2', '5'].slice(0, chance.between(1, 3)),
    itemOfCard: ({ details }) => details?.['SKU 数量'] ?? '',
    itemOfRequest: (request) => String(request.sku_quantity),
    open(signIn) {
      const runner = startRunner(signIn, { page: 'sku_image', workspace: 'image' });
      const page = startPress(signIn, 'sku_image', runner);
      return {
        ...page,
        waitsFor: (task) => isUnanswered(task) || (isV2 && isRunning(task)),
        press(items, isImpatient) {
          const order: SkuOrder = {
            ...emptySkuForm,
            ...skuModelChange(model),
            // Without references it changes nothing.
            referenceMode: chance.pick(['auto', 'lighting']),
            productFile: aPhoto('product.png'),
            outputDir: '/sku',
            businessMode: 'domestic',
            operator: '',
          };
          const pictures = skuPictures(order, items.map(Number));
          const form = { sources: pictures, keys: pictures.map(({ key }) => key), isV2, outputDir: '/sku' };
          return page.press(
            form,
            skuRoutes(signIn.api, () => order),
            isImpatient,
          );
        },
      };
    },
  };
});
