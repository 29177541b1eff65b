import { later, type ScreenRows, screen } from './screen';

const copyPages = () => import('../../product/copywriting/ContentCopyPage');

export const productPackageScreens: ScreenRows = {
  douyin_post: screen(async () => (await copyPages()).DouyinPostPage),
  product_package: later, // product/ProductPackagePage
  xiaohongshu_note: screen(async () => (await copyPages()).XiaohongshuNotePage),
};
