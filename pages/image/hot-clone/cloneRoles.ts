import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';

const productOf = (images: readonly ComposerImageRef[]): ComposerImageRef | undefined =>
  images.slice(0, 2).find(({ role }) => role === 'product') ?? images[1];

/**
 * One picture is the user's own product: the second, until it is deleted or another takes its place. When the first
 * goes, the product moves up and stays what it is. All others are references.
 */
export function assignCloneRoles(images: readonly ComposerImageRef[]): ComposerImageRef[] {
  const product = productOf(images);
  return images.map((image) => ({ ...image, role: image === product ? 'product' : 'reference' }));
}

/** The files of both kinds. */
export function cloneFiles(images: readonly ComposerImageRef[]) {
  const product = productOf(images);
  return {
    product: product?.file,
    references: images.flatMap((image) => (image === product || !image.file ? [] : [image.file])),
  };
}
