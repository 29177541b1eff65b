import { later, type ScreenRows } from './screen';

export const ecommerceSetScreens: ScreenRows = {
  ecommerce_set_designer: later, // ecommerce-set/EcommerceSetDesigner
};
