import { flushSync } from 'react-dom';

/** As much as the host scales. A file of 30 KB can hold more, and drawing it would freeze the page for seconds. */
const MOST_PIXELS = 100_000_000;

export const isTooLarge = ({ naturalWidth, naturalHeight }: HTMLImageElement): boolean =>
  naturalWidth * naturalHeight > MOST_PIXELS;

/** For the load event of a picture: `remove` takes one that is too large off the page before the next frame draws it. */
export function removeIfTooLarge(image: HTMLImageElement, remove: () => void): boolean {
  const isRemoved = isTooLarge(image);
  if (isRemoved) flushSync(remove);
  return isRemoved;
}
