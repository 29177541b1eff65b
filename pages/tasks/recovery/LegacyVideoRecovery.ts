import { createPollBackoff } from '../../base/createPollBackoff';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { surroundings } from '../../base/surroundings';
import { neverSentTexts } from '../legacy/needsLegacyRecovery';
import { type RecoveryApi, recoverLegacyTask } from '../legacy/recoverLegacyTask';
import { type GenerationTask, isUnsettled } from '../records/GenerationTask';
import { loadGenerationTasks, storedTask, writeTogether } from '../records/generationTaskStore';
import { TaskUnderway } from '../records/TaskUnderway';

const PASS_EVERY_MS = 5_000;

/**
 * The app-wide recovery skips videos. A page that sends them through `submitLegacyPageRequest` runs this for its own
 * records: it looks up lost replies, polls, and saves. It never sends a request.
 */
export class LegacyVideoRecovery {
  private readonly api: RecoveryApi;
  private readonly actorUserId: number;
  private readonly isOwn: (task: GenerationTask) => boolean;
  private readonly isCurrent = makeScopeGuard();
  private readonly backoff = createPollBackoff();
  private cancelTimer = () => {};

  constructor(api: RecoveryApi, actorUserId: number, isOwn: (task: GenerationTask) => boolean) {
    this.api = api;
    this.actorUserId = actorUserId;
    this.isOwn = isOwn;
  }

  start(): void {
    if (!this.isCurrent()) return;
    writeTogether(() => {
      for (const { id } of loadGenerationTasks().filter(this.isOwn)) void this.advance(id);
    });
    this.cancelTimer = surroundings.after(PASS_EVERY_MS, () => this.start());
  }

  stop(): void {
    this.cancelTimer();
  }

  private async advance(id: string): Promise<void> {
    const task = storedTask(id);
    const state = task?.generationSubmissionState;
    if (!task || state === 'support_required' || !(state === 'unconfirmed' || isUnsettled(task))) return;
    const underway = new TaskUnderway(task);
    // The claim is held from the press until the files are saved, so a running request is left alone.
    if (!underway.claim()) return;
    if (state === 'unconfirmed') underway.note({ ...neverSentTexts, generationSubmissionState: undefined });
    else if (this.backoff.begin(id)) {
      const hasAdvanced = await recoverLegacyTask(this.api, underway, this.actorUserId).catch(() => false);
      this.backoff.finish(id, !hasAdvanced);
    }
    underway.release();
  }
}
