interface Step {
  at: number;
  run: () => void;
  /** In the network or at the service, so it also runs while the computer sleeps. */
  isRemote: boolean;
  isCancelled: boolean;
}

/** A tick that a microtask asks for comes after all microtasks, and saves a turn of the event loop. */
const drainMicrotasks = () => new Promise<void>((resolve) => process.nextTick(resolve));

/** A virtual clock that jumps from one timer to the next, so that hours take milliseconds. */
export class SimulatedTime {
  readonly start = Date.parse('2026-12-26T08:00:00Z');
  private current = this.start;
  /** Until then the computer sleeps. */
  private awakeAt = 0;
  /** Sorted with the next step last. */
  private readonly steps: Step[] = [];

  /** How far the computer's clock is ahead of the time. */
  private clockLead = 0;
  /** By how much it has been set forward in all. */
  private skipped = 0;

  now = (): number => this.current;

  /** What the computer's clock shows. */
  localNow = (): number => this.current + this.clockLead;

  /** Sets the computer's clock forward, or back. */
  setClock(milliseconds: number): void {
    this.clockLead += milliseconds;
    this.skipped += Math.max(0, milliseconds);
  }

  /** The longest time since the start that the client can believe to have passed. */
  get believed(): number {
    return this.current - this.start + this.skipped;
  }

  /** Runs the step once after the delay, and returns a function that cancels it. */
  after = (milliseconds: number, run: () => void, isRemote = false): (() => void) => {
    const start = isRemote ? this.current : Math.max(this.current, this.awakeAt);
    const at = start + Math.max(0, milliseconds);
    const step = { at, run, isRemote, isCancelled: false };
    this.steps.splice(this.placeOf(at), 0, step);
    return () => {
      step.isCancelled = true;
    };
  };

  wait = (milliseconds: number, isRemote = false): Promise<void> =>
    new Promise((resolve) => void this.after(milliseconds, resolve, isRemote));

  /** Suspends the computer, which delays its local timers. */
  sleep(milliseconds: number): void {
    this.awakeAt = this.current + milliseconds;
    for (const step of this.steps) if (!step.isRemote) step.at += milliseconds;
    this.steps.sort((a, b) => b.at - a.at);
  }

  /** Runs steps until `isEnough` holds. False when the time runs out first. */
  async pass(milliseconds: number, isEnough: () => boolean): Promise<boolean> {
    const end = this.current + milliseconds;
    // The caller may not be in a microtask. Without this, the first history of a worker's order would differ.
    await Promise.resolve();
    await drainMicrotasks();
    while (!isEnough()) {
      const step = this.steps.at(-1);
      if (!step || step.at > end) return false;
      this.steps.pop();
      if (step.isCancelled) continue;
      this.current = Math.max(this.current, step.at);
      step.run();
      await drainMicrotasks();
    }
    return true;
  }

  /** The index at which a new step runs after the others of the same time. */
  private placeOf(at: number): number {
    let [low, high] = [0, this.steps.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((this.steps[middle]?.at ?? 0) > at) low = middle + 1;
      else high = middle;
    }
    return low;
  }
}
