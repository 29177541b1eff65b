/** Limits the aspect ratio of a picture's frame, so that an extreme picture leaves room for the others. */
export const frameRatio = (ratio: number): number => Math.min(2.5, Math.max(0.45, ratio));
