import { LONG_TASK_MS, LONG_TASK_PAUSE_MS, pauseAfterFailures } from '../../base/createPollBackoff';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { surroundings } from '../../base/surroundings';
import { acquireBatchPollTask, releaseBatchPollTask } from '../records/taskClaims';

/** How a request stands after a step: nothing left to do, the service is at work, or the step got nowhere. */
export type StepOutcome = 'ended' | 'running' | 'failed';

interface Course {
  step: 'sending' | 'asking' | 'waiting';
  since: number;
  /** Steps in a row that got nowhere. */
  failures: number;
  /** Takes back the next step, while the course waits for it. */
  callOff?: () => void;
}

const PAUSE_MS = 3_000;

/** How long to wait before the next step, by how long a request has been followed and how often in a row in vain. */
export function pauseBetweenSteps(followedMs: number, failures: number): number {
  const pause = followedMs >= LONG_TASK_MS ? LONG_TASK_PAUSE_MS : PAUSE_MS;
  return failures > 0 ? Math.max(pause, pauseAfterFailures(failures)) : pause;
}

/**
 * Takes sent requests to their end, one step at a time, for as long as the page is open. Each has one course and at
 * most one timer, and from just before it is sent no other part of the client works on it.
 */
export class ImageRequestFollower {
  /** Never fails. */
  private readonly takeStep: (id: string) => Promise<StepOutcome>;
  private readonly courses = new Map<string, Course>();
  /** What is held for a request: its own id and that of its task. */
  private readonly claims = new Map<string, Set<string>>();
  private isStopped = false;

  constructor(takeStep: (id: string) => Promise<StepOutcome>) {
    this.takeStep = takeStep;
  }

  /** False when another part of the client is at work on it. */
  claim(id: string, name: string): boolean {
    const own = this.claims.get(id) ?? new Set();
    if (!own.has(name) && !acquireBatchPollTask(name)) return false;
    this.claims.set(id, own.add(name));
    return true;
  }

  isAsking(id: string): boolean {
    return this.courses.get(id)?.step === 'asking';
  }

  /** Nobody asks about a request while it is on its way. The caller follows what has left. */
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

  /** Takes up those that aren't followed yet, a few at a time, and lets go of all others. */
  async follow(ids: readonly string[]): Promise<void> {
    this.keepOnly(ids);
    await this.begin(ids);
  }

  /** Now, and as if for the first time: the user asks. */
  async followAnew(ids: readonly string[]): Promise<void> {
    const waiting = ids.filter((id) => this.courses.get(id)?.step === 'waiting');
    for (const id of waiting) this.forget(id);
    await this.begin(waiting);
  }

  resume(): void {
    this.isStopped = false;
  }

  /** A step under way still ends, and is the last. */
  stop(): void {
    this.isStopped = true;
    for (const [id, { step }] of this.courses) if (step === 'waiting') this.forget(id);
    this.keepOnly([]);
  }

  private async begin(ids: readonly string[]): Promise<void> {
    await runWithConcurrency(ids, async (id) => {
      // Asked when its turn comes: somebody else may have begun it meanwhile, or the page may have closed.
      if (!this.courses.has(id) && !this.isStopped) await this.advance(id);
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

  /** Requests that were prepared and never left need no claim. */
  private keepOnly(ids: readonly string[]): void {
    for (const id of this.claims.keys()) if (!ids.includes(id) && !this.courses.has(id)) this.release(id);
  }
}
