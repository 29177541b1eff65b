import { join } from 'node:path';
import sharp from 'sharp';
import { projectRoot } from '../projectRoot';
import { type Product, products } from './scenes';

/** The mean difference of a colour value below which two pictures count as the same. */
const SAME_PICTURE = 10;

const fingerprint = (path: string): Promise<Buffer> =>
  sharp(path).resize(8, 8, { fit: 'fill' }).toColourspace('srgb').removeAlpha().raw().toBuffer();

const difference = (a: Buffer, b: Buffer): number =>
  a.reduce((sum, value, index) => sum + Math.abs(value - (b[index] ?? 0)), 0) / a.length;

let known: Promise<{ product: Product; print: Buffer }[]> | undefined;

const knownPictures = () =>
  Promise.all(
    products.flatMap((product) =>
      [...new Set([...product.scenes, ...product.cutouts])].map(async (name) => ({
        product,
        print: await fingerprint(join(projectRoot(), 'service/pictures', `${name}.webp`)),
      })),
    ),
  );

/**
 * The product on the first of these files that is one of the service's own pictures, as the samples are. A model
 * goes before a product: she is meant to wear it.
 */
export async function recognizeProduct(paths: string[]): Promise<Product | undefined> {
  const found: Product[] = [];
  for (const path of paths) {
    const print = await fingerprint(path).catch(() => null);
    if (!print) continue;
    known ??= knownPictures();
    const [nearest] = (await known)
      .map((entry) => ({ ...entry, distance: difference(print, entry.print) }))
      .sort((a, b) => a.distance - b.distance);
    if (nearest && nearest.distance < SAME_PICTURE) found.push(nearest.product);
  }
  return found.find(({ isModel }) => isModel) ?? found[0];
}
