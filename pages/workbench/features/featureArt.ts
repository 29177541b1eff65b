import type { PageKey } from '../../../contracts/values/pages';

interface ArtPicture {
  /** In the folder `showcase/v6`. */
  file: string;
  /** The part that stays visible when the picture is cropped. */
  position?: string;
  whole?: boolean;
  /** How the picture differs from its neighbour: mirrored, blurred or recoloured. */
  change?: 'mirrored' | 'blurred' | 'recoloured';
}

export interface FeatureArt {
  /** Shown side by side. */
  pictures: readonly ArtPicture[];
  mark?: 'play' | 'subtitle' | 'corner' | 'pattern';
  frame?: 'row' | 'canvas' | 'chat';
}

const art = (...pictures: ArtPicture[]): FeatureArt => ({ pictures });

const tumblers = ['stack-tumbler.jpg', 'ring-tumbler.jpg', 'beach-tumbler.jpg', 'shelf-tumbler.jpg'];

/** The overview's artwork for each page. Pages without it are listed by name. */
export const featureArt: { readonly [page in PageKey]?: FeatureArt } = {
  dashboard: {
    frame: 'row',
    pictures: [
      'product-lead.jpg',
      'model-oat-a.jpg',
      'stack-tumbler.jpg',
      'product-a.jpg',
      'oral.png',
      'ring-tumbler.jpg',
    ].map((file) => ({ file })),
  },
  canvas: {
    frame: 'canvas',
    pictures: [
      { file: 'w-tumbler.jpg', whole: true },
      { file: 'shelf-tumbler.jpg' },
      { file: 'stone-tumbler.jpg' },
    ],
  },
  ai_agent_workflow: { frame: 'chat', pictures: tumblers.map((file) => ({ file })) },

  multi_image: art({ file: 'hero.jpg', position: '60% 30%' }),
  outfit_batch: art({ file: 'garment-oat.jpg' }, { file: 'model-oat-a.jpg', position: '50% 30%' }),
  pose_generation: art({ file: 'outfit.png', position: '50% 6%' }),
  ecommerce_set_designer: art(
    { file: 'product-a.jpg', position: '20% 40%' },
    { file: 'product-b.jpg' },
    { file: 'product-c.jpg', position: '20% 50%' },
  ),
  white: art({ file: 'w-bottle.jpg', whole: true }),
  sku_image: art(
    { file: 'w-mug.jpg', whole: true },
    { file: 'w-mug.jpg', whole: true, change: 'recoloured' },
  ),
  buyer_show: art({ file: 'mug.jpg', position: '50% 70%' }),
  pose_studio: art(
    { file: 'model-neutral.jpg', position: '50% 20%' },
    { file: 'model-neutral.jpg', position: '50% 20%', change: 'mirrored' },
  ),

  video: { pictures: [{ file: 'beach-tumbler.jpg' }], mark: 'play' },
  motion_transfer: {
    pictures: [
      { file: 'outfit.png', position: '50% 12%' },
      { file: 'sample-04.png', position: '50% 20%' },
    ],
    mark: 'play',
  },
  video_upscale: art({ file: 'leaf.jpg', change: 'blurred' }, { file: 'leaf.jpg' }),
  video_subtitle_erase: {
    pictures: [{ file: 'shelf-tumbler.jpg', position: '50% 40%' }],
    mark: 'subtitle',
  },
  video_tools: art(
    { file: 'ring-tumbler.jpg' },
    { file: 'stack-tumbler.jpg' },
    { file: 'stone-tumbler.jpg' },
  ),
  video_replace_person: art(
    { file: 'model-oat-a.jpg', position: '50% 10%' },
    { file: 'model-neutral.jpg', position: '50% 10%' },
  ),
  digital_human: art({ file: 'oral.png', position: '50% 14%' }),
  watermark_remove: { pictures: [{ file: 'sample-05.png', position: '50% 80%' }], mark: 'corner' },
  hidden_watermark_remove: { pictures: [{ file: 'lamp.jpg', position: '50% 40%' }], mark: 'pattern' },
};
