import { type ScreenRows, screen } from './screen';

export const imageScreens: ScreenRows = {
  hot_clone: screen(async () => (await import('../../image/hot-clone/HotClonePage')).HotClonePage),
  multi_image: screen(
    async () => (await import('../../image/generation/ImageGenerationPage')).ImageGenerationPage,
  ),
  white: screen(
    async () => (await import('../../image/white-background/WhiteBackgroundPage')).WhiteBackgroundPage,
  ),
};
