import { type ScreenRows, screen, screenWith } from './screen';

const loadBatchPage = async () => (await import('../../product/batch/screen/BatchPage')).BatchPage;

export const productScreens: ScreenRows = {
  batch: screen(loadBatchPage),
  buyer_show: screen(async () => (await import('../../product/buyer-show/BuyerShowPage')).BuyerShowPage),
  buyer_show_batch: screen(
    async () => (await import('../../product/buyer-show/BuyerShowBatchPage')).BuyerShowBatchPage,
  ),
  sku_image: screen(async () => (await import('../../product/sku/SkuImagePage')).SkuImagePage),
  videoBatch: screenWith(loadBatchPage, (given) => ({ ...given, fixedTaskType: 'video' as const })),
};
