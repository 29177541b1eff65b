/** The seeded random numbers of a history: the same seed plays the same history again. */
export class Chance {
  private state: number;

  constructor(seed: number) {
    // Spreads the seed, so that consecutive seeds give unrelated sequences.
    this.state = Math.imul(seed, 0x9e3779b1) >>> 0 || 1;
  }

  /** From 0 up to, but not including, 1. */
  next(): number {
    this.state ^= this.state << 13;
    this.state ^= this.state >>> 17;
    this.state ^= this.state << 5;
    return (this.state >>> 0) / 2 ** 32;
  }

  happens(probability: number): boolean {
    return this.next() < probability;
  }

  /** An integer; both bounds are included. */
  between(least: number, most: number): number {
    return least + Math.floor(this.next() * (most - least + 1));
  }

  pick<Value>(values: readonly [Value, ...Value[]]): Value {
    return values[this.between(0, values.length - 1)] ?? values[0];
  }
}
