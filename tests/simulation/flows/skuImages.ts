import { emptySkuForm, skuModelChange } from '../../../pages/product/sku/SkuForm';
import { prepareSkuImages, type SkuOrder, sendSkuImages } from '../../../pages/product/sku/sendSkuImages';
import { skuPictures } from '../../../pages/product/sku/skuImageRequest';
import { picturesFor, planOrder } from '../../../pages/tasks/generation-v2/planOrder';
import { pageHistory } from '../../../pages/tasks/records/generationTaskStore';
import { whileOrdered } from '../../../pages/tasks/records/orderedPictures';
import { aPhoto } from '../forms/photoPages';
import { isLeftAlone, isRunning, isUnanswered } from '../items/ItemUser';
import { itemFlow } from '../items/itemFlow';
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
      const { runner, ...page } = startRunner(signIn, { page: 'sku_image', workspace: 'image' });
      return {
        ...page,
        waitsFor: (task) => isUnanswered(task) || (isV2 && isRunning(task)),
        async press(items, isImpatient) {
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
          const { beginQuote, pending } = runner();
          const keys = pictures.map(({ key }) => key);
          const plan = planOrder(keys, pending, pageHistory('sku_image', 'domestic'));
          if (isLeftAlone(plan, isImpatient)) return;
          const { asked } = plan;
          const picturesOf = (wanted: readonly string[]) => picturesFor(wanted, pictures, keys);
          if (!isV2) {
            const send = () => sendSkuImages(signIn.api, order, picturesOf(asked)).answered;
            return whileOrdered(['sku_image', 'domestic'], asked, send);
          }
          return beginQuote((wanted) => prepareSkuImages(signIn.api, order, picturesOf(wanted)), {
            asked,
            outputDir: '/sku',
          });
        },
      };
    },
  };
});
