/** What the floor and the client took, round by round. */
export interface Comparison {
  /** Tells apart the cases of one bench. */
  label?: string;
  floors: number[];
  clients: number[];
}

/**
 * Measures floor and client alternately, so that whatever else the machine does affects both. One more round at the
 * start only warms up.
 */
export async function inTurn(
  rounds: number,
  floor: () => Promise<number>,
  client: () => Promise<number>,
): Promise<Comparison> {
  const comparison: Comparison = { floors: [], clients: [] };
  for (let round = 0; round <= rounds; round++) {
    const [least, taken] = [await floor(), await client()];
    if (round === 0) continue;
    comparison.floors.push(least);
    comparison.clients.push(taken);
  }
  return comparison;
}

/** The value below which this share of the values lies. */
export function quantile(values: number[], share: number): number {
  const sorted = [...values].sort((one, other) => one - other);
  const place = (sorted.length - 1) * share;
  const [below = Number.NaN, above = Number.NaN] = [sorted[Math.floor(place)], sorted[Math.ceil(place)]];
  return below + (above - below) * (place % 1);
}
