import { LONG_TASK_MS, LONG_TASK_PAUSE_MS, pauseAfterFailures } from '../../base/createPollBackoff';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { surroundings } from '../../base/surroundings';
import { waitBriefly } from '../../base/waitBriefly';
import { acquireBatchPollTask, releaseBatchPollTask } from '../records/taskClaims';

/** The result of a step: finished, still running at the service, or no progress. */
export type StepOutcome = 'ended' | 'running' | 'failed';

interface Course {
  step: 'sending' | 'asking' | 'waiting';
  since: number;
  /** Consecutive steps without progress. */
  failures: number;
  /** Cancels the timer of the next step. */
  callOff?: () => void;
}

const PAUSE_MS = 3_000;

/** The delay before the next step, from the time polled so far and the consecutive failures. */
export function pauseBetweenSteps(followedMs: number, failures: number): number {
  const pause = followedMs >= LONG_TASK_MS ? LONG_TASK_PAUSE_MS : PAUSE_MS;
  return failures > 0 ? Math.max(pause, pauseAfterFailures(failures)) : pause;
}

/**
 * Polls sent requests to their end, one step at a time, while the page is open. Each has one loop and at most one
 * timer, and is claimed from just before it is sent, so nothing else in the client works on it.
 */
export class ImageRequestFollower {
  /** Never fails. */
  private readonly takeStep: (id: string) => Promise<StepOutcome>;
  private readonly courses = new Map<string, Course>();
  /** The claims held for a request: its own id and its task id. */
  private readonly claims = new Map<string, Set<string>>();
  private isStopped = false;

  constructor(takeStep: (id: string) => Promise<StepOutcome>) {
    this.takeStep = takeStep;
  }

  /** False when another part of the client holds the claim. */
  claim(id: string, name: string): boolean {
    const own = this.claims.get(id) ?? new Set();
    if (!own.has(name) && !acquireBatchPollTask(name)) return false;
    this.claims.set(id, own.add(name));
    return true;
  }

  isAsking(id: string): boolean {
    return this.courses.get(id)?.step === 'asking';
  }

  /** Blocks lookups of these requests while they are being sent. The caller then polls those that were sent. */
  async whileSending<Result>(ids: readonly string[], send: () => Promise<Result>): Promise<Result> {
    for (const id of ids) {
      this.claim(id, id);
      this.courses.set(id, { step: 'sending', since: surroundings.now(), failures: 0 });
    }
    try {
      return await send();
    } finally {
      for (const id of ids) this.courses.delete(id);
      if (this.isStopped) this.keepOnly([]);
    }
  }

  /** Starts polling the requests not polled yet, a few at a time, and releases all others. */
  async follow(ids: readonly string[]): Promise<void> {
    this.keepOnly(ids);
    await this.begin(ids);
  }

  /** Polls now and resets the backoff, at the user's request. */
  async followAnew(ids: readonly string[]): Promise<void> {
    const waiting = ids.filter((id) => this.courses.get(id)?.step === 'waiting');
    for (const id of waiting) this.forget(id);
    await this.begin(waiting);
  }

  resume(): void {
    this.isStopped = false;
  }

  /** A step in progress finishes; no further one starts. */
  stop(): void {
    this.isStopped = true;
    for (const [id, { step }] of this.courses) if (step === 'waiting') this.forget(id);
    this.keepOnly([]);
  }

  private async begin(ids: readonly string[]): Promise<void> {
    await runWithConcurrency(ids, async (id) => {
      // Checked when its turn comes: another caller may have started it, or the page may have closed.
      if (!this.courses.has(id) && !this.isStopped) await waitBriefly(this.advance(id));
    });
  }

  private async advance(id: string): Promise<void> {
    const { since, failures } = this.courses.get(id) ?? { since: surroundings.now(), failures: 0 };
    this.courses.set(id, { step: 'asking', since, failures });
    const outcome = this.claim(id, id) ? await this.takeStep(id) : 'running';
    this.forget(id);
    if (this.isStopped || outcome === 'ended') return this.release(id);
    const inVain = outcome === 'failed' ? failures + 1 : 0;
    const pause = pauseBetweenSteps(surroundings.now() - since, inVain);
    const callOff = surroundings.after(pause, () => void this.advance(id));
    this.courses.set(id, { step: 'waiting', since, failures: inVain, callOff });
  }

  private forget(id: string): void {
    this.courses.get(id)?.callOff?.();
    this.courses.delete(id);
  }

  private release(id: string): void {
    for (const name of this.claims.get(id) ?? []) releaseBatchPollTask(name);
    this.claims.delete(id);
  }

  /** Requests that were prepared but never sent need no claim. */
  private keepOnly(ids: readonly string[]): void {
    for (const id of this.claims.keys()) if (!ids.includes(id) && !this.courses.has(id)) this.release(id);
  }
}
