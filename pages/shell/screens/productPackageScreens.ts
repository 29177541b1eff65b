import { later, type ScreenRows } from './screen';

export const productPackageScreens: ScreenRows = {
  douyin_post: later, // product/ContentCopyPage, kind "douyin"
  product_package: later, // product/ProductPackagePage
  xiaohongshu_note: later, // product/ContentCopyPage, kind "xiaohongshu"
};
