/** As much as the host scales. A file of 30 KB can hold more, and drawing it would freeze the page for seconds. */
const MOST_PIXELS = 100_000_000;

export const isTooLarge = ({ naturalWidth, naturalHeight }: HTMLImageElement): boolean =>
  naturalWidth * naturalHeight > MOST_PIXELS;
