import { later, type ScreenRows } from './screen';

export const productScreens: ScreenRows = {
  batch: later, // product/BatchPage
  buyer_show: later, // product/BuyerShowPage
  buyer_show_batch: later, // product/BuyerShowBatchPage
  sku_image: later, // product/SkuImagePage
  videoBatch: later, // product/BatchPage, for videos only
};
