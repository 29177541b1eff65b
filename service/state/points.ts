/** Points are counted in hundredths, so that sums stay exact; only replies carry them as decimals. */
export type Hundredths = number;

export const toHundredths = (points: number): Hundredths => Math.round(points * 100);
export const toPoints = (hundredths: Hundredths): number => hundredths / 100;
