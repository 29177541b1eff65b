import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { projectRoot } from '../projectRoot';
import type { PicturePlan } from './PicturePlan';
import { modelsIn, modelWearing, products } from './scenes';

/** The mean difference of a colour value below which two pictures count as the same. */
const SAME_PICTURE = 10;

const GARMENT = /^garment-(dress|knit|blazer)$/;
const FIGURE = /^poses\/(?:mannequin|model)-(.+?)(?:-(?:knit|blazer))?$/;

const folder = join(projectRoot(), 'service/pictures');

const fingerprint = (path: string): Promise<Buffer> =>
  sharp(path).resize(8, 8, { fit: 'fill' }).toColourspace('srgb').removeAlpha().raw().toBuffer();

const difference = (a: Buffer, b: Buffer): number =>
  a.reduce((sum, value, index) => sum + Math.abs(value - (b[index] ?? 0)), 0) / a.length;

let known: Promise<{ name: string; print: Buffer }[]> | undefined;

const knownPictures = () =>
  Promise.all(
    ['', 'poses/']
      .flatMap((part) => readdirSync(join(folder, part)).map((file) => part + file))
      .filter((file) => file.endsWith('.webp'))
      .map(async (file) => ({
        name: file.replace('.webp', ''),
        print: await fingerprint(join(folder, file)),
      })),
  );

async function nameOf(path: string): Promise<string> {
  const print = await fingerprint(path).catch(() => null);
  if (!print) return '';
  known ??= knownPictures();
  const [nearest] = (await known)
    .map(({ name, print: own }) => ({ name, distance: difference(print, own) }))
    .sort((a, b) => a.distance - b.distance);
  return nearest && nearest.distance < SAME_PICTURE ? nearest.name : '';
}

/**
 * What a request's reference pictures ask for, as far as they are the service's own, as the samples are: a model in
 * the garment among them, in the last pose among them, else their product. A model goes before a product, which she is
 * meant to wear. `scene` is that of a first picture.
 */
export async function recognizeReferences(paths: string[]): Promise<Pick<PicturePlan, 'product' | 'scene'>> {
  const names = await Promise.all(paths.map(nameOf));
  const garment = names.map((name) => GARMENT.exec(name)?.[1]).find(Boolean);
  const figure = names.map((name) => FIGURE.exec(name)?.[1]).findLast(Boolean);
  if (garment && figure) return { scene: modelWearing(garment, figure), product: modelsIn(garment) };
  const found = names.flatMap((name) =>
    products.filter(({ scenes, cutouts }) => [...scenes, ...cutouts].includes(name)).slice(0, 1),
  );
  return { product: found.find(({ isModel }) => isModel) ?? found[0] };
}
