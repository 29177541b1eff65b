/**
 * Empty files fail; the extension decides when no image type is given.
 */
export const isImageFile = ({ size, type, name }: File): boolean =>
  size > 0 && (type.startsWith('image/') || /\.(?:png|jpe?g|webp|bmp)$/i.test(name));
