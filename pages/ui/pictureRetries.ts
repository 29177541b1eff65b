const retries = new EventTarget();

/** After files were written: a picture that was moved away can be back under its old address. */
export const retryBrokenPictures = (): void => void retries.dispatchEvent(new Event('retry'));

/** Returns what ends it. */
export function onPictureRetry(retry: () => void): () => void {
  retries.addEventListener('retry', retry);
  return () => retries.removeEventListener('retry', retry);
}
