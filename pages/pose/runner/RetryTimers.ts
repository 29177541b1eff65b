/*
 * Runs a step callback for a request id after a delay. Each id has one timer slot and a failure
 * count, and the count, which sets the back-off, outlives the timer until it is cleared or the id
 * is cancelled.
 */
import { pauseAfterFailures } from '../../base/createPollBackoff';
import { surroundings } from '../../base/surroundings';

/** At most one pending step per request, with back-off after failures. */
export class RetryTimers {
  private readonly step: (id: string) => void;
  private readonly timers = new Map<string, () => void>();
  private readonly failures = new Map<string, number>();

  constructor(step: (id: string) => void) {
    this.step = step;
  }

  /** A timer that is already pending stays. */
  schedule(id: string, delayMs = 3_000): void {
    if (this.timers.has(id)) return;
    const fire = () => {
      // Deleted before the step runs, because a leftover entry would make `schedule` ignore the
      // timer that the step sets next.
      this.timers.delete(id);
      this.step(id);
    };
    this.timers.set(id, surroundings.after(delayMs, fire));
  }

  /**
   * The failure is counted even when a pending timer keeps its own delay.
   */
  retry(id: string, minimumMs = 0): void {
    const failures = (this.failures.get(id) ?? 0) + 1;
    this.failures.set(id, failures);
    this.schedule(id, Math.max(minimumMs, pauseAfterFailures(failures)));
  }

  clearFailures(id: string): void {
    this.failures.delete(id);
  }

  cancel(id: string): void {
    this.timers.get(id)?.();
    this.timers.delete(id);
    this.failures.delete(id);
  }

  cancelAll(): void {
    for (const id of this.timers.keys()) this.cancel(id);
  }
}
