import { later, type ScreenRows, screen } from './screen';

export const productScreens: ScreenRows = {
  batch: later, // product/BatchPage
  buyer_show: screen(async () => (await import('../../product/buyer-show/BuyerShowPage')).BuyerShowPage),
  buyer_show_batch: screen(
    async () => (await import('../../product/buyer-show/BuyerShowBatchPage')).BuyerShowBatchPage,
  ),
  sku_image: screen(async () => (await import('../../product/sku/SkuImagePage')).SkuImagePage),
  videoBatch: later, // product/BatchPage, for videos only
};
