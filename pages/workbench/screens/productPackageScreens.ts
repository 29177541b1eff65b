import { type ScreenRows, screen } from './screen';

const copyPages = () => import('../../product/copywriting/ContentCopyPage');

export const productPackageScreens: ScreenRows = {
  douyin_post: screen(async () => (await copyPages()).DouyinPostPage),
  product_package: screen(
    async () => (await import('../../product/package/ProductPackagePage')).ProductPackagePage,
  ),
  xiaohongshu_note: screen(async () => (await copyPages()).XiaohongshuNotePage),
};
