/** The service's own time, which a test can move on. */
export class Clock {
  private aheadMs = 0;

  now(): number {
    return Date.now() + this.aheadMs;
  }

  /** ISO 8601 with `Z`. */
  stamp(): string {
    return new Date(this.now()).toISOString();
  }

  advance(seconds: number): void {
    this.aheadMs += seconds * 1000;
  }
}
