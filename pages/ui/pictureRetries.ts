const retries = new EventTarget();

/** After files were written: a picture that was moved away can be back under its old address. */
export const retryBrokenPictures = (): void => void retries.dispatchEvent(new Event('retry'));

/**
 * Also when the network is back, and when the user comes back to the window, perhaps from plugging a drive in again.
 * Returns what ends it.
 */
export function onPictureRetry(retry: () => void): () => void {
  retries.addEventListener('retry', retry);
  addEventListener('focus', retry);
  addEventListener('online', retry);
  return () => {
    retries.removeEventListener('retry', retry);
    removeEventListener('focus', retry);
    removeEventListener('online', retry);
  };
}
