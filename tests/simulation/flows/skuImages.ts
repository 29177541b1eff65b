/*
 * Simulates ordering one SKU picture per pack quantity, with a randomly picked model. The model
 * and the quantities are drawn once and shared by each page that is opened, while a press builds
 * its order anew from the settings it gets. That one order then supplies the pictures, their keys
 * and the routes that send them.
 */
import { rememberPress } from '../../../pages/forms/batch/lastPress';
import { emptySkuForm, skuModelChange } from '../../../pages/product/sku/SkuForm';
import { type SkuOrder, skuRoutes } from '../../../pages/product/sku/sendSkuImages';
import { skuPictures } from '../../../pages/product/sku/skuImageRequest';
import { aPhoto } from '../forms/photoPages';
import { takenSettings } from '../forms/takenSettings';
import { isRunning, isUnanswered } from '../items/ItemUser';
import { itemFlow } from '../items/itemFlow';
import { startPress } from '../items/startPress';
import { startRunner } from '../items/startRunner';

/** One picture for each pack quantity, on either route. */
export const skuImages = itemFlow({ name: 'skuImages', histories: 60 }, ({ chance }) => {
  const model = chance.pick(['image_gpt', 'image_nanoBanana2', 'image_gpt_2_5', 'image_gpt_2_5'] as const);
  const isV2 = model === 'image_gpt_2_5';
  // Cuts from the front: a draw of 2 gives '1' and '2', so '5' is only ordered together with the
  // other two.
  const all = ['1', '2', '5'].slice(0, chance.between(1, 3));
  return {
    items: all,
    itemOfCard: ({ details }) => details?.['SKU 数量'] ?? '',
    itemOfRequest: (request) => String(request.sku_quantity),
    open(signIn) {
      const runner = startRunner(signIn, { page: 'sku_image', workspace: 'image' });
      const page = startPress(signIn, 'sku_image', runner);
      return {
        ...page,
        // On the v2 route a request still counts as open while it runs; on the other route only
        // while it is unanswered.
        waitsFor: (task) => isUnanswered(task) || (isV2 && isRunning(task)),
        press(items, isImpatient) {
          const orderWith = ({ ratio }: { ratio: string }): SkuOrder => ({
            ...emptySkuForm,
            ...skuModelChange(model),
            aspectRatio: ratio,
            // Without references it changes nothing.
            referenceMode: chance.pick(['auto', 'lighting']),
            productFile: aPhoto('product.png'),
            outputDir: '/sku',
            businessMode: 'domestic',
            operator: '',
          });
          const place = ['sku_image', 'domestic'] as const;
          // Covers all quantities, even if the press asks for fewer: with '5' alone left of three,
          // this still yields three keys.
          const keysWith = (settings: { ratio: string }) =>
            skuPictures(orderWith(settings), all.map(Number)).map(({ key }) => key);
          const settings = takenSettings(place, keysWith, isImpatient || items.length < all.length, {
            first: { ratio: '1:1' },
            entered: { ratio: '3:4' },
          });
          // Built once and reused below, because each call of orderWith draws referenceMode again.
          const order = orderWith(settings);
          const pictures = skuPictures(order, items.map(Number));
          const form = {
            sources: pictures,
            keys: pictures.map(({ key }) => key),
            isV2,
            outputDir: '/sku',
            remember: () => rememberPress(place, settings, keysWith),
          };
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
