import { isSameJson } from '../../../contracts/values/records';
import { currentAccountScope } from '../../base/accountScope';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import type { GenerationTask } from './GenerationTask';
import { patchRefusedTask, storedTask, upsertGenerationTask } from './generationTaskStore';
import { withChanges } from './recordMessage';
import { isAt } from './requestStage';
import { acquireBatchPollTask, releaseBatchPollTask } from './taskClaims';

/** The status fields that a card shows. */
export type TaskTexts = Pick<GenerationTask, 'status' | 'progress' | 'message' | 'reason'>;

/**
 * A request that is being processed: its record and its exclusive claim. Each
 * write holds all that is known, so that it makes up for one that found the storage full.
 */
export class TaskUnderway {
  /** Whether the account that began this is still signed in. Afterwards only a refusal is written for it. */
  readonly isCurrent = makeScopeGuard();
  private readonly scope = currentAccountScope();
  private record: GenerationTask;
  private readonly claims = new Set<string>();

  constructor(task: GenerationTask) {
    this.record = { ...task, storageAccountScope: this.scope.accountScope };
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
    if (this.isCurrent() && !this.isSavedElsewhere()) upsertGenerationTask(this.record);
  }

  /** The history page can save the pictures while a query is still on its way; the files' paths must stay. */
  private isSavedElsewhere(): boolean {
    const { id, details } = this.record;
    const stored = storedTask(id);
    if (!stored || isAt(this.record, 'saved', 'unsaved')) return false;
    const hasPaths = (noted = '') => noted.trim() !== '';
    const isPartlySaved = isAt(stored, 'unsaved') && hasPaths(stored.details?.已保存路径);
    return isAt(stored, 'saved') || (isPartlySaved && !hasPaths(details?.已保存路径));
  }

  /** Keeps the folder of a save that the user made from the card meanwhile. */
  followUser(): void {
    const stored = storedTask(this.record.id);
    if (!stored?.outputDir || stored.outputDir === this.record.outputDir) return;
    const { status, progress, message, reason, outputDir, resultImages, details } = stored;
    this.record = { ...this.record, status, progress, message, reason, outputDir, resultImages, details };
  }

  /** Skips a write without changes, which would move the record to the top of every list. */
  note(changes: Partial<GenerationTask>): void {
    const next = withChanges(this.record, changes);
    if (isSameJson(next, this.record)) return;
    this.record = next;
    this.store();
  }

  noteRefusalAfterSignOut(changes: Partial<GenerationTask>): void {
    patchRefusedTask(this.record.id, this.scope, changes);
  }
}
