import type { PageKey } from '../../../contracts/values/pages';

/** The clips are made by `scripts/makeTutorials.mjs`. */
const TUTORIALS: { readonly [page in PageKey]?: { title: string; src: string } } = {
  buyer_show: { title: '买家秀生成使用教程', src: './tutorials/buyer-show.mp4' },
  detail: { title: '详情页使用教程', src: './tutorials/detail-image.mp4' },
  hot_clone: { title: '一键复刻爆款使用教程', src: './tutorials/hot-clone.mp4' },
  motion_transfer: { title: '动作迁移使用教程', src: './tutorials/motion-transfer.mp4' },
  product: { title: '四图生成使用教程', src: './tutorials/product-main.mp4' },
  white: { title: '白底图使用教程', src: './tutorials/white-bg.mp4' },
};

export const tutorialForPage = (page: PageKey) => TUTORIALS[page];
