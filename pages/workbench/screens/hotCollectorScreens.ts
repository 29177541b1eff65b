import { type ScreenRows, screen } from './screen';

export const hotCollectorScreens: ScreenRows = {
  dou_shop_collector: screen(
    async () => (await import('../../hot-collector/HotCollectorPage')).HotCollectorPage,
  ),
};
