/** The longest that a transfer may take: `shortest`, and ten seconds more for each megabyte. */
export const transferLimitMs = (bytes: number, shortest = 180_000): number =>
  shortest + Math.ceil(bytes / 100);
