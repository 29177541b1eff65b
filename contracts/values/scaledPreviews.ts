/** The widths of scaled previews. Few, so that most requests hit the cache. */
export const scaledPreviewWidths = [320, 640, 1280];

/** The address of a local picture's copy in one of these widths. */
export const scaledPreviewUrl = (address: string, width: number): string => `${address}?w=${width}`;
