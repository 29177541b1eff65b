/** The widths of scaled previews. Few, so that most requests hit the cache. */
export const scaledPreviewWidths = [320, 640, 1280];

/**
 * The `srcset` of a picture in a tile, since decoding 4K results would slow scrolling. The host scales only local
 * files; other addresses get none.
 */
export const scaledPreviews = (address: string): string | undefined =>
  address.startsWith('orvx-local://preview/')
    ? scaledPreviewWidths.map((width) => `${address}?w=${width} ${width}w`).join(', ')
    : undefined;
