/**
 * Positions of cards that are dealt to columns row by row and stacked without gaps. Scales to any number of cards:
 * resizing one moves only those below it, and the visible ones are found by binary search.
 */
export class ColumnLayout {
  readonly columns: number;
  private readonly heights: Float64Array;
  private readonly tops: Float64Array;

  constructor(heights: Iterable<number>, columns: number, gap: number) {
    this.columns = columns;
    this.heights = Float64Array.from(heights);
    this.tops = new Float64Array(this.heights.length);
    for (let index = columns; index < this.tops.length; index++) {
      this.tops[index] = this.bottom(index - columns) + gap;
    }
  }

  top = (index: number): number => this.tops[index] ?? 0;
  bottom = (index: number): number => this.top(index) + (this.heights[index] ?? 0);

  /** The height of the longest column. */
  get height(): number {
    const count = this.tops.length;
    const last = Array.from({ length: Math.min(this.columns, count) }, (_, back) => count - 1 - back);
    return Math.max(0, ...last.map(this.bottom));
  }

  resize(index: number, height: number): void {
    const growth = height - (this.heights[index] ?? 0);
    this.heights[index] = height;
    for (let below = index + this.columns; below < this.tops.length; below += this.columns) {
      this.tops[below] = this.top(below) + growth;
    }
  }

  /** The indexes of the cards that overlap this range, in order. */
  within(from: number, to: number): number[] {
    const found: number[] = [];
    for (let column = 0; column < this.columns; column++) {
      let index = column + this.columns * this.rowsAbove(column, from);
      for (; index < this.tops.length && this.top(index) < to; index += this.columns) found.push(index);
    }
    return found.sort((a, b) => a - b);
  }

  /** How many cards of a column end above this height. */
  private rowsAbove(column: number, height: number): number {
    let [low, high] = [0, Math.ceil((this.tops.length - column) / this.columns)];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.bottom(column + middle * this.columns) > height) high = middle;
      else low = middle + 1;
    }
    return low;
  }
}
