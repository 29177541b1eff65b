/** The longest that a transfer may take: three minutes, and ten seconds more for each megabyte. */
export const transferLimitMs = (bytes: number): number => 180_000 + bytes / 100;
