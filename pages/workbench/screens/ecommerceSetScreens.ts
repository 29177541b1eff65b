import { type ScreenRows, screen } from './screen';

export const ecommerceSetScreens: ScreenRows = {
  ecommerce_set_designer: screen(
    async () => (await import('../../ecommerce-set/EcommerceSetDesigner')).EcommerceSetDesigner,
  ),
};
