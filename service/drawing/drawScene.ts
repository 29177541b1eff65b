import { join } from 'node:path';
import sharp, { type Sharp } from 'sharp';
import { projectRoot } from '../projectRoot';
import type { Size } from './canvasFor';
import type { Scene } from './chooseScene';

const folder = join(projectRoot(), 'service/pictures');

/** A scene of the asked size: the whole picture, its background drawn out to the sides that are missing. */
export async function drawScene(scene: Scene, { width, height }: Size): Promise<Sharp> {
  const source = sharp(join(folder, `${scene.picture}.webp`));
  const own = await source.metadata();
  const share = width / height;
  const across = Math.max(0, Math.round(own.height * share) - own.width);
  const down = Math.max(0, Math.round(own.width / share) - own.height);
  const left = Math.round(across / 2);
  const top = Math.round(down * 0.6);
  const drawn = source.extend({
    left,
    right: across - left,
    top,
    bottom: down - top,
    // A narrow strip looks best mirrored; a wide one would show the product again, as would any of a cut-out.
    extendWith: Math.max(left, top) < own.width / 5 && !scene.picture.startsWith('w-') ? 'mirror' : 'copy',
  });
  if (scene.hue) drawn.modulate({ hue: scene.hue });
  const { data, info } = await drawn.removeAlpha().raw().toBuffer({ resolveWithObject: true });
  return sharp(data, { raw: info }).resize(width, height, { fit: 'fill' });
}
