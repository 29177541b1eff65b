/** What the floor and the client took, round by round. */
export interface Comparison {
  /** Tells apart the cases of one bench. */
  label?: string;
  floors: number[];
  clients: number[];
}

const FEWEST_ROUNDS = 3;

/**
 * Measures floor and client alternately, so that whatever else the machine does affects both. The first round only
 * warms up; further ones are begun for about `seconds`.
 */
export async function inTurn(
  seconds: number,
  floor: () => Promise<number>,
  client: () => Promise<number>,
): Promise<Comparison> {
  const comparison: Comparison = { floors: [], clients: [] };
  await floor();
  await client();
  const end = performance.now() + seconds * 1000;
  while (comparison.clients.length < FEWEST_ROUNDS || performance.now() < end) {
    comparison.floors.push(await floor());
    comparison.clients.push(await client());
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
