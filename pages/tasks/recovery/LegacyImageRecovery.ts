import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { createPollBackoff } from '../../base/createPollBackoff';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { surroundings } from '../../base/surroundings';
import { waitBriefly } from '../../base/waitBriefly';
import { isLeftUnsent, needsLegacyRecovery, neverSentTexts } from '../legacy/needsLegacyRecovery';
import { recoverLegacyTask } from '../legacy/recoverLegacyTask';
import { refreshSplitTasks } from '../legacy/refreshSplitTasks';
import type { GenerationTask } from '../records/GenerationTask';
import { loadGenerationTasks, storedTask, writeTogether } from '../records/generationTaskStore';
import { isAt } from '../records/requestStage';
import { TaskUnderway } from '../records/TaskUnderway';
import { recoverReplayTasks } from '../replay/recoverReplayTasks';

const PASS_EVERY_MS = 30_000;
/** A task known to be running is polled at the normal rate, since the user is waiting for it. */
const ASK_AGAIN_AFTER_MS = 5_000;
const STEPS_AT_ONCE = 3;
const STEPS_PER_PASS = 20;

/**
 * Recovers unattended legacy image requests while an account is signed in: after a restart, a lost reply, a
 * network outage or a failed save. It never submits.
 */
export class LegacyImageRecovery {
  private readonly api: ApiClient;
  private readonly session: AccountSession;
  private readonly isCurrent = makeScopeGuard();
  private readonly gate = createPollBackoff();
  /** Sequence numbers rather than times, so a clock change has no effect. */
  private readonly lastAttempts = new Map<string, number>();
  private attempts = 0;
  /** Records found at sign-in or already handled here: they have no other writer to wait for. */
  private readonly leftBehind = new Set(loadGenerationTasks().map(({ id }) => id));
  /** Tasks with a poll scheduled. */
  private readonly awaited = new Set<string>();
  private isStopped = false;
  private isPassing = false;
  private callOff = () => {};

  constructor(api: ApiClient, session: AccountSession) {
    this.api = api;
    this.session = session;
  }

  start(): void {
    if (!this.isPassing && this.isLive) {
      this.isPassing = true;
      // A failed pass must not stop later passes.
      void this.pass().finally(() => {
        this.isPassing = false;
      });
    }
    this.callOff = surroundings.after(PASS_EVERY_MS, () => this.start());
  }

  stop(): void {
    this.isStopped = true;
    this.callOff();
  }

  private get isLive(): boolean {
    return !this.isStopped && this.isCurrent();
  }

  private async pass(): Promise<void> {
    recoverReplayTasks(this.api, this.session).catch(() => {});
    const tasks = loadGenerationTasks();
    // A killed batch leaves hundreds of these.
    writeTogether(() => {
      for (const task of tasks) if (isLeftUnsent(task, this.leftBehind.has(task.id))) endUnsent(task);
    });
    const lastAttempt = ({ id }: GenerationTask) => this.lastAttempts.get(id) ?? 0;
    const open = tasks.filter(this.isOpen).sort((a, b) => lastAttempt(a) - lastAttempt(b));
    let steps = 0;
    const takeUp = async ({ id }: GenerationTask) => {
      const step = steps < STEPS_PER_PASS ? this.takeStep(id) : undefined;
      if (!step) return;
      steps += 1;
      await waitBriefly(step);
    };
    await runWithConcurrency(open, takeUp, { concurrency: STEPS_AT_ONCE });
    if (this.isLive) refreshSplitTasks(this.leftBehind);
  }

  private isOpen = (task: GenerationTask): boolean =>
    needsLegacyRecovery(task, this.leftBehind.has(task.id) ? Infinity : surroundings.now());

  /** Nothing when the request has ended, is claimed elsewhere, or is not due yet. */
  private takeStep(id: string): Promise<void> | undefined {
    const task = storedTask(id);
    if (!this.isLive || !task || !this.isOpen(task)) return undefined;
    const underway = new TaskUnderway(task);
    if (!underway.claim()) return undefined;
    if (this.gate.begin(id)) return this.advance(underway).finally(() => underway.release());
    underway.release();
    return undefined;
  }

  private async advance(underway: TaskUnderway): Promise<void> {
    const { id } = underway.task;
    this.lastAttempts.set(id, ++this.attempts);
    this.leftBehind.delete(id);
    const step = recoverLegacyTask(this.api, underway, this.session.actor_user_id);
    const hasFailed = !(await step.catch(() => false));
    this.gate.finish(id, hasFailed);
    if (hasFailed || !underway.task.taskId || !isAt(underway.task, 'running') || this.awaited.has(id)) return;
    this.awaited.add(id);
    surroundings.after(ASK_AGAIN_AFTER_MS, () => {
      this.awaited.delete(id);
      this.leftBehind.add(id);
      void this.takeStep(id);
    });
  }
}

/** Its files went with the form, so the card offers no repetition: the form finds what is missing. */
const unpreparedTexts = { message: '请重新选择商品图后继续', chargedPoints: '0' } as const;

function endUnsent(task: GenerationTask): void {
  const underway = new TaskUnderway(task);
  if (!underway.claim()) return;
  const isUnprepared = !task.regenerateRequest && task.page !== 'multi_image';
  const texts = { ...neverSentTexts, ...(isUnprepared && unpreparedTexts) };
  underway.note({ ...texts, generationSubmissionState: undefined });
  underway.release();
}
