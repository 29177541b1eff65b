const median = (values: number[]): number =>
  [...values].sort((one, other) => one - other)[values.length >> 1] ?? Number.NaN;

/**
 * How many times the floor something takes: medians of nine rounds, the two in turn, so that whatever else the
 * machine does meets both. A first round of each only warms up.
 */
export async function inTurn(floor: () => Promise<number>, ours: () => Promise<number>): Promise<number> {
  const rounds = 9;
  const floors: number[] = [];
  const goals: number[] = [];
  for (let round = 0; round <= rounds; round++) {
    const [least, taken] = [await floor(), await ours()];
    if (round === 0) continue;
    floors.push(least);
    goals.push(taken);
  }
  if (process.env.BENCH_DETAILS)
    console.log({ floors: floors.map(Math.round), goals: goals.map(Math.round) });
  return median(goals) / median(floors);
}
