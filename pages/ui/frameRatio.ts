/** Taller or wider pictures don't fit their frame, or they would push the others out of sight. */
export const frameRatio = (ratio: number): number => Math.min(2.5, Math.max(0.45, ratio));
