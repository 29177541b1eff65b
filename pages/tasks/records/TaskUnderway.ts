import { currentAccountScope } from '../../base/accountScope';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import type { GenerationTask } from './GenerationTask';
import { storedTask, upsertGenerationTask } from './generationTaskStore';
import { acquireBatchPollTask, releaseBatchPollTask } from './taskClaims';

/** What a card says of a request at a moment. */
export type TaskTexts = Pick<GenerationTask, 'status' | 'progress' | 'message'>;

const isSame = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);

/**
 * A request for as long as somebody here works on it: its record, and the claim that keeps everybody else away. Each
 * write holds all that is known, so that it makes up for one that found the storage full.
 */
export class TaskUnderway {
  /** Whether the account that began this is still signed in. Nothing is written for it afterwards. */
  readonly isCurrent = makeScopeGuard();
  private record: GenerationTask;
  private readonly claims = new Set<string>();

  constructor(task: GenerationTask) {
    this.record = { ...task, storageAccountScope: currentAccountScope().accountScope };
  }

  get task(): GenerationTask {
    return this.record;
  }

  /** Under its own id and, once there is one, its task's. False when another part of the client is at work on it. */
  claim(): boolean {
    const { id, taskId } = this.record;
    const isNew = !this.claims.has(id);
    for (const name of [id, taskId]) {
      if (!name || this.claims.has(name)) continue;
      if (acquireBatchPollTask(name)) this.claims.add(name);
      else {
        if (isNew) this.release();
        return false;
      }
    }
    return true;
  }

  release(): void {
    for (const name of this.claims) releaseBatchPollTask(name);
    this.claims.clear();
  }

  store(): void {
    if (this.isCurrent()) upsertGenerationTask(this.record);
  }

  /** Its user may have saved it from its card meanwhile, into another folder: there it stays. */
  followUser(): void {
    const stored = storedTask(this.record.id);
    if (!stored?.outputDir || stored.outputDir === this.record.outputDir) return;
    const { status, progress, message, outputDir, resultImages, details } = stored;
    this.record = { ...this.record, status, progress, message, outputDir, resultImages, details };
  }

  /** What says nothing new is not written: the record would move to the top of every list. */
  note(changes: Partial<GenerationTask>): void {
    const next = { ...this.record, ...changes };
    if (isSame(next, this.record)) return;
    this.record = next;
    this.store();
  }
}
