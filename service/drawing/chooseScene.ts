import type { Size } from './canvasFor';
import type { PicturePlan } from './PicturePlan';
import { anyProduct, products } from './scenes';

export interface Scene {
  picture: string;
  /** Turns the colours, in degrees, when a product's own scenes are used up. */
  hue: number;
}

/** The scene for a picture, or for one tile of it: the prompt decides where the row of scenes begins. */
export function chooseScene(plan: PicturePlan, { width, height }: Size, tile = 0): Scene {
  if (plan.scene) return { picture: plan.scene, hue: 0 };
  const { prompt, workflow, number } = plan;
  const start = [...prompt].reduce((sum, letter) => (sum * 31 + (letter.codePointAt(0) ?? 0)) % 9973, 7);
  const product =
    plan.product ?? products.find(({ words }) => words.test(prompt)) ?? anyProduct[start % anyProduct.length];
  const onWhite = workflow === 'white_bg' || /白底|纯白/.test(prompt);
  const kind = onWhite ? 'cutouts' : width > height ? 'landscapes' : 'scenes';
  const pictures = product?.[kind] ?? [];
  const place = number - 1 + tile;
  const picture = pictures[(start + place) % pictures.length] ?? 'tumbler';
  return { picture, hue: onWhite ? 0 : Math.floor(place / pictures.length) * 75 };
}
