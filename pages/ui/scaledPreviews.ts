import { scaledPreviewUrl, scaledPreviewWidths } from '../../contracts/values/scaledPreviews';

/**
 * The `srcset` of a picture in a tile, since decoding 4K results would slow scrolling. The host scales only local
 * files; other addresses get none.
 */
export const scaledPreviews = (address: string): string | undefined =>
  address.startsWith('orvx-local://preview/')
    ? scaledPreviewWidths
        .map(
          (width) => `${orvanta.filesPath}${encodeURIComponent(scaledPreviewUrl(address, width))} ${width}w`,
        )
        .join(', ')
    : undefined;
