/** The longest that a transfer may take: `shortest`, and fifty seconds more for each megabyte, as a poor line needs. */
export const transferLimitMs = (bytes: number, shortest = 180_000): number =>
  shortest + Math.ceil(bytes / 20);
