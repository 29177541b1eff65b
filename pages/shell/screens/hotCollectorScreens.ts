import { later, type ScreenRows } from './screen';

export const hotCollectorScreens: ScreenRows = {
  dou_shop_collector: later, // hot-collector/HotCollectorPage
};
