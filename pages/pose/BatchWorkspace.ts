import { createStore, type StoreApi } from 'zustand/vanilla';
import { UserRefusal } from '../../contracts/errors/customerMessage';
import { failureMessage } from '../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../contracts/values/businessMode';
import { createLimiter } from '../../contracts/values/createLimiter';
import type { AccountSession } from '../api/AccountSession';
import type { ApiClient } from '../api/ApiClient';
import { accountScopeOf } from '../base/accountScope';
import { makeScopeGuard } from '../base/makeScopeGuard';
import { isAfterPress } from '../base/pressSeries';
import { surroundings } from '../base/surroundings';
import { textFingerprint } from '../base/textFingerprint';
import { isJustMade, JUST_MADE } from '../tasks/generation-v2/planOrder';
import type { BatchHandoff } from '../tasks/generation-v2/WorkflowState';
import type { LegacyRunnerPage } from '../tasks/pose-receipts/legacyJournal';
import { type GenerationTask, isUnsaved } from '../tasks/records/GenerationTask';
import { repeatingOf } from '../tasks/records/requestStage';
import { BEING_SAVED, JUST_SENT } from '../tasks/records/unansweredRequests';
import { type Message, noMessage } from '../ui/Tone';
import { BATCH_FORM, BatchRunners } from './BatchRunners';

export interface BatchWorkspaceOptions {
  apiClient: ApiClient;
  session: AccountSession;
  businessMode: BusinessMode;
}

export interface BatchState {
  readonly activity: 'idle' | 'loading' | 'materials' | 'poses' | 'preparing';
  /** The stored draft could not be read. It is never written again, so that support can still read it. */
  readonly blocked: boolean;
  /** The forms whose batches are being prepared, wait in the send queue or are being sent. */
  readonly sentForms: readonly string[];
  readonly message: Message;
}

export const initialBatchState: BatchState = {
  activity: 'loading',
  blocked: false,
  sentForms: [],
  message: noMessage,
};

const BUSY_REFUSALS = {
  outfit_batch: '正在提交本批任务，请稍候',
  pose_generation: '正在处理本批任务，请稍候',
};

const CANCEL_RETRY_MS = 30_000;

/**
 * What the outfit and pose-generation forms share: two runners, a guarded draft, and a queue that sends batches one
 * after another. An instance serves one sign-in and business mode, and is started once.
 */
export abstract class BatchWorkspace<State extends BatchState> {
  readonly options: BatchWorkspaceOptions;
  readonly runners: BatchRunners;
  readonly subscribe: StoreApi<State>['subscribe'];
  readonly getState: StoreApi<State>['getState'];
  protected readonly store: StoreApi<State>;
  protected readonly lifetime = new AbortController();
  protected readonly isCurrent: () => boolean;
  private readonly page: LegacyRunnerPage;
  private readonly sendQueue = createLimiter(1);
  private named: { state?: State; key: string } = { key: '' };
  private lastBatchAt = 0;
  /** Unsent requests that are cancelled as soon as the runners are free. */
  private readonly unwanted = new Set<string>();

  constructor(options: BatchWorkspaceOptions, page: LegacyRunnerPage, initialState: State) {
    this.options = options;
    this.page = page;
    this.runners = new BatchRunners(options.apiClient, options.businessMode, page);
    this.store = createStore(() => initialState);
    this.subscribe = this.store.subscribe;
    this.getState = this.store.getState;
    this.isCurrent = makeScopeGuard(accountScopeOf(options.session), () => !this.lifetime.signal.aborted);
  }

  /** Throws when the stored draft can't be read. */
  protected abstract restoreDraft(): Promise<Partial<State>>;

  /** Everything in the form that decides about the pictures. */
  protected abstract order(): unknown;

  /** The page's requests, as their cards show them. */
  protected abstract tasks(): GenerationTask[];

  /** Writes the draft and reads it back; throws when that fails. */
  protected abstract saveDraft(): void;

  async start(): Promise<void> {
    this.runners.start();
    await this.during('loading', async () => {
      const restored = await this.attempt(() => this.restoreDraft());
      this.set(restored ?? { blocked: true });
    });
  }

  stop(): void {
    this.lifetime.abort();
    this.runners.stop();
  }

  get isBusy(): boolean {
    return this.state.activity !== 'idle' || this.runners.isBusy;
  }

  /**
   * Says that an equal batch is being made or saved, or waits for the user; empty when none does. Each batch has other
   * poses, so the user may want another at once, but has to ask for it explicitly.
   */
  underWay(): string {
    const equal = this.equalTasks();
    const unsubmitted = new Set(this.unsubmitted().map(({ id }) => id));
    if (equal.some(({ id }) => unsubmitted.has(id))) return '这批还有未提交的任务，请先继续或取消';
    const open = equal.filter((task) => repeatingOf(task) === 'wait');
    if (open.length === 0 && !this.state.sentForms.includes(this.formKey())) return '';
    return open.length > 0 && open.every(isUnsaved) ? BEING_SAVED : '这批图片正在生成，结果会自动更新';
  }

  /** Stored requests that wait for the user. */
  unsubmitted(): GenerationTask[] {
    return [];
  }

  /** The chosen folder; none when the user cancelled or the draft changed meanwhile. */
  chooseOutputDir = (current: string): Promise<string | undefined> =>
    this.attempt(async () => {
      this.assertEditable();
      const revision = this.runners.draftRevision.current;
      const folder = await orvanta.selectDirectory(current);
      if (!folder || revision !== this.runners.draftRevision.current) return undefined;
      this.assertEditable();
      return folder;
    });

  saveTask = (task: GenerationTask): Promise<void> => this.runExclusive(() => this.runners.save(task));

  protected get state(): State {
    return this.store.getState();
  }

  protected set(changes: Partial<State> | Partial<BatchState>): void {
    if (this.isCurrent()) this.store.setState(changes as Partial<State>);
  }

  protected assertCurrent = (): void => {
    if (!this.isCurrent()) throw new UserRefusal('账号或工作区已切换，原操作已停止');
  };

  protected assertEditable(): void {
    if (this.state.blocked) throw new UserRefusal('工作区草稿无法读取，请保留本地数据并联系支持');
    this.assertIdle();
  }

  /** A change by the user. Its failure becomes the message. */
  protected edit(change: (state: State) => Partial<State>): void {
    void this.attempt(() => {
      this.assertEditable();
      this.commit({ ...change(this.state), message: noMessage });
    });
  }

  /**
   * Applies the changes and saves the draft; the next change makes up for a failed save. A batch that is being prepared
   * from the old draft is refused.
   */
  protected commit(changes: Partial<State>): void {
    this.assertCurrent();
    this.set(changes);
    this.runners.invalidateQuotes();
    this.saveDraft();
  }

  /** Runs a step whose failure becomes the message. */
  protected async attempt<Result>(step: () => Promise<Result> | Result): Promise<Result | undefined> {
    try {
      return await step();
    } catch (error) {
      this.set({ message: failureMessage(error) });
      return undefined;
    }
  }

  protected async during(activity: BatchState['activity'], work: () => Promise<unknown>): Promise<void> {
    this.set({ activity });
    await work().finally(() => this.becomeIdle());
  }

  /** For actions on stored requests. They work in a blocked workspace too: paid results must stay within reach. */
  protected runExclusive(action: () => Promise<unknown>): Promise<void> {
    return this.attempt(() => {
      this.assertIdle();
      this.set({ message: noMessage });
      return this.during('preparing', action);
    });
  }

  /**
   * The form is free again as soon as `submit` has queued its batch; the promise settles when that has been sent.
   * `isAnother`: the user wants it although an equal one is under way.
   */
  protected runBatch(
    submit: (handoff: BatchHandoff & { formKey: string }) => Promise<void>,
    { isAnother = false, isWanted = this.isCurrent } = {},
  ): Promise<void> {
    return this.attempt(async () => {
      this.assertEditable();
      if (!isAnother && this.underWay()) return;
      // Clicks that go on from the last press, or from before the batch was finished, ask for no other.
      const refusal = isAnother
        ? isAfterPress(this.lastBatchAt) && JUST_SENT
        : this.equalTasks().some(isJustMade) && JUST_MADE;
      if (refusal) return this.set({ message: { text: refusal, tone: 'warning' } });
      const formKey = this.formKey();
      const sentForms = [...this.state.sentForms, formKey];
      this.set({ activity: 'preparing', sentForms, message: noMessage });
      let isQueued = false;
      const enqueue = (send: () => Promise<void>) => {
        isQueued = true;
        this.lastBatchAt = surroundings.now();
        this.becomeIdle();
        return this.sendQueue(async () => (isWanted() ? send() : undefined));
      };
      try {
        await submit({ isCurrent: isWanted, enqueue, formKey });
      } finally {
        // After queueing, the activity may be the next batch's.
        if (!isQueued) this.becomeIdle();
        const { sentForms: sent } = this.state;
        this.set({ sentForms: sent.toSpliced(sent.indexOf(formKey), 1) });
      }
    });
  }

  /** Waits while the runners are busy: a cancellation would also stop the batch that they are preparing. */
  protected async cancelWhenIdle(ids: readonly string[] = []): Promise<void> {
    for (const id of ids) this.unwanted.add(id);
    if (this.unwanted.size === 0 || !this.isCurrent() || this.isBusy) return;
    await this.runners.cancelUnsent([...this.unwanted]);
    const unsent = this.runners.unsent().map(({ id }) => id);
    for (const id of this.unwanted) if (!unsent.includes(id)) this.unwanted.delete(id);
    // Full storage refuses a cancellation too.
    if (this.unwanted.size > 0) surroundings.after(CANCEL_RETRY_MS, () => void this.cancelWhenIdle());
  }

  /** The pictures that were ordered with the form as it is now. */
  private equalTasks(): GenerationTask[] {
    const key = this.formKey();
    return this.tasks().filter(({ details }) => details?.[BATCH_FORM] === key);
  }

  private formKey(): string {
    const { state } = this;
    // A form can hold thousands of poses.
    if (this.named.state !== state)
      this.named = { state, key: textFingerprint(JSON.stringify(this.order())) };
    return this.named.key;
  }

  private becomeIdle(): void {
    const isRefusal = this.state.message.text === BUSY_REFUSALS[this.page];
    this.set({ activity: 'idle', ...(isRefusal && { message: noMessage }) });
    void this.cancelWhenIdle();
  }

  private assertIdle(): void {
    this.assertCurrent();
    if (this.isBusy) throw new UserRefusal(BUSY_REFUSALS[this.page]);
  }
}
