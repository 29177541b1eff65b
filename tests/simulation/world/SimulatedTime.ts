interface Step {
  at: number;
  run: () => void;
  /** On the way to the service, or there: it goes on while the computer sleeps. */
  isRemote: boolean;
  isCancelled: boolean;
}

/** A tick that a microtask asks for comes after all microtasks, and saves a turn of the event loop. */
const drainMicrotasks = () => new Promise<void>((resolve) => process.nextTick(resolve));

/** The time of a simulated world. It passes only from one step to the next, so that hours take milliseconds. */
export class SimulatedTime {
  readonly start = Date.parse('2026-12-26T08:00:00Z');
  private current = this.start;
  /** Until then the computer sleeps. */
  private awakeAt = 0;
  /** The next step stands last. */
  private readonly steps: Step[] = [];

  /** How far the computer's clock has been set back. */
  clockLag = 0;

  now = (): number => this.current;

  /** What the computer's clock shows. */
  localNow = (): number => this.current - this.clockLag;

  /** Runs the step once, after the time; the answer calls it off. */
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

  /** The computer sleeps, and with it its timers. */
  sleep(milliseconds: number): void {
    this.awakeAt = this.current + milliseconds;
    for (const step of this.steps) if (!step.isRemote) step.at += milliseconds;
    this.steps.sort((a, b) => b.at - a.at);
  }

  /** Lets time pass until the world is as asked for. False when the time is over before that. */
  async pass(milliseconds: number, isEnough: () => boolean): Promise<boolean> {
    const end = this.current + milliseconds;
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

  /** Before all steps of the same moment, so that it comes after them. */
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
