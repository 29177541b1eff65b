/**
 * The `ref` of an image with `sizes="auto"`. The browser would keep such an image for as long as the document lives when
 * it is removed while displayed, and with it its whole card.
 */
export const releaseWhenRemoved = (image: HTMLImageElement | null) => () => {
  if (image?.sizes === 'auto') image.sizes = '1px';
};
