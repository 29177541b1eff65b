/** How wide the copies are in which pictures of this computer are also shown. Few, so that each is soon there. */
export const scaledPreviewWidths = [320, 640, 1280];

/**
 * The `srcset` of a picture in a tile: decoding results of 4K while the user scrolls would make him wait. The host
 * scales only what lies on this computer; for anything else there is none.
 */
export const scaledPreviews = (address: string): string | undefined =>
  address.startsWith('orvx-local://preview/')
    ? scaledPreviewWidths.map((width) => `${address}?w=${width} ${width}w`).join(', ')
    : undefined;
