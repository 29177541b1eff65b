import { createStore, type StoreApi } from 'zustand/vanilla';
import { UserRefusal } from '../../contracts/errors/customerMessage';
import { failureMessage, withoutFullStop } from '../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../contracts/values/businessMode';
import { createLimiter } from '../../contracts/values/createLimiter';
import type { AccountSession } from '../api/AccountSession';
import type { ApiClient } from '../api/ApiClient';
import { selectFolder } from '../api/selectFolder';
import { accountScopeOf } from '../base/accountScope';
import { makeScopeGuard } from '../base/makeScopeGuard';
import { isAfterPress } from '../base/pressSeries';
import { makeClientRequestId } from '../base/requestIds';
import { surroundings } from '../base/surroundings';
import { type LocalAssetItem, loadLocalAssets } from '../library/localAssets';
import {
  nothingAsked,
  notUnderWay,
  type OrderPlan,
  picturesFor,
  planOrder,
} from '../tasks/generation-v2/planOrder';
import type { LegacyRunnerPage } from '../tasks/pose-receipts/legacyJournal';
import type { GenerationTask } from '../tasks/records/GenerationTask';
import { pageHistory } from '../tasks/records/generationTaskStore';
import { JUST_SENT } from '../tasks/records/unansweredRequests';
import { type Message, noMessage } from '../ui/Tone';
import { BatchRunners } from './BatchRunners';
import { type BatchOrder, type BatchPicture, knownRequests } from './batchPictures';

export interface BatchWorkspaceOptions {
  apiClient: ApiClient;
  session: AccountSession;
  businessMode: BusinessMode;
}

export interface BatchState {
  readonly activity: 'idle' | 'loading' | 'materials' | 'poses' | 'preparing';
  /** The stored draft could not be read. It is never written again, so that support can still read it. */
  readonly blocked: boolean;
  /** The requests of the batches that are being prepared, wait in the send queue or are being sent. */
  readonly sending: readonly string[];
  /** What the press asked for whose batch is being prepared. The form shows it meanwhile. */
  readonly pressed: OrderPlan | null;
  readonly message: Message;
}

export const initialBatchState: BatchState = {
  activity: 'loading',
  blocked: false,
  sending: [],
  pressed: null,
  message: noMessage,
};

const BUSY_REFUSALS = {
  outfit_batch: '正在提交本批任务，请稍候',
  pose_generation: '正在处理本批任务，请稍候',
};

const REQUEST_NAMES = { outfit_batch: 'outfit-pair', pose_generation: 'pose-generation' };

const UNDER_WAY = '这批图片正在生成';

const CANCEL_RETRY_MS = 30_000;
const CHECK_MS = 1_000;

/** How a batch is ordered. */
export interface BatchPress {
  /** What the form showed; else what it would show now. */
  shown?: OrderPlan;
  /** The user wants all pictures once more, beside those that are being made. */
  isAnother?: boolean;
}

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
  private listed: { state?: State; pictures: readonly BatchPicture[] } = { pictures: [] };
  private lastBatchAt = 0;
  /** The last refusal of materials. */
  private refused = { at: 0, text: '' };
  /** Why the library has not given the draft's pictures, though nobody has deleted them. */
  private libraryFault = '';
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

  /** The pictures that the form describes, garment by garment. */
  protected abstract order(): BatchPicture[];

  /** The page's requests, as their cards show them. */
  protected abstract tasks(): GenerationTask[];

  /** Writes the draft and reads it back; throws when that fails. */
  protected abstract saveDraft(): void;

  async start(): Promise<void> {
    this.runners.start();
    await this.during('loading', async () => {
      const restored = await this.attempt(() => this.restoreDraft());
      this.set(restored ?? { blocked: true });
      if (this.libraryFault) this.set({ message: { text: this.libraryFault, tone: 'warning' } });
    });
  }

  stop(): void {
    this.lifetime.abort();
    this.runners.stop();
  }

  get isBusy(): boolean {
    return this.state.activity !== 'idle' || this.runners.isBusy;
  }

  /** What the next press asks for: the pictures that are missing, or all anew. */
  next(): OrderPlan {
    if (this.state.pressed) return this.state.pressed;
    const keys = this.pictures().map(({ key }) => key);
    return planOrder(keys, [], this.history());
  }

  /** Why a press orders nothing; empty when it does. */
  refusalOf({ isUnderWay, note }: OrderPlan): string {
    const keys = new Set(this.pictures().map(({ key }) => key));
    if (this.unsubmitted().some(({ details }) => keys.has(details?.pictureKey ?? '')))
      return '这批还有未提交的任务，请先继续或取消';
    return isUnderWay ? note || UNDER_WAY : '';
  }

  /** Stored requests that wait for the user. */
  unsubmitted(): GenerationTask[] {
    return [];
  }

  /** The chosen folder; empty when the user has cancelled, or signed out meanwhile. */
  chooseOutputDir = async (current: string): Promise<string> => {
    const folder = await selectFolder(current);
    return this.isCurrent() ? folder : '';
  };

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
    // The stored draft keeps its garments until there are others.
    if (!this.libraryFault || this.pictures().length > 0) this.saveDraft();
  }

  /** The draft's pictures, as far as the library has them. */
  protected async readMaterials(ids: string[]): Promise<readonly LocalAssetItem[]> {
    const { items, error = '' } = await loadLocalAssets({ kind: 'image', ids });
    if (items.length < new Set(ids).size) this.libraryFault = error;
    return items;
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
    try {
      await work();
    } catch (error) {
      if (activity === 'materials')
        this.refused = { at: surroundings.now(), text: failureMessage(error).text };
      throw error;
    } finally {
      this.becomeIdle();
    }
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
   */
  protected runBatch(
    { isAnother = false, shown = this.next() }: BatchPress,
    submit: (order: BatchOrder) => Promise<void>,
    isWanted = this.isCurrent,
  ): Promise<void> {
    return this.attempt(async () => {
      this.assertEditable();
      // Clicks that go on from before that were meant for the new materials, and would pay for the earlier ones again.
      if (isAfterPress(this.refused.at))
        throw new UserRefusal(`${withoutFullStop(this.refused.text)}；要用现有素材生成，请停 3 秒再点`);
      if (!isAnother && this.refusalOf(shown)) return;
      const all = this.pictures();
      const keys = all.map(({ key }) => key);
      // Clicks that go on from the last press, or from before the pictures were finished, ask for no others.
      const findAsked = () => {
        if (isAnother) return isAfterPress(this.lastBatchAt) ? [] : keys;
        return notUnderWay(shown.asked, [], this.history());
      };
      const asked = findAsked();
      if (asked.length === 0 && keys.length > 0) {
        const isRefused = () => findAsked().length === 0;
        const reason = () => nothingAsked(shown.asked, [], this.history(), UNDER_WAY);
        return this.warnWhile(isRefused, isAnother ? JUST_SENT : reason());
      }
      const wanted = picturesFor(asked, all, keys);
      // The price was asked after the press, and the form was edited meanwhile.
      const isOther = isAnother ? all.length > shown.pictures.length : wanted.length < asked.length;
      if (isOther) throw new UserRefusal('内容已修改，未提交；请再次点击', { reason: 'outdated' });
      const name = REQUEST_NAMES[this.page];
      const pictures = wanted.map((picture) => ({
        ...picture,
        id: makeClientRequestId(name, this.options.session),
      }));
      const ids = pictures.map(({ id }) => id);
      const sending = [...this.state.sending, ...ids];
      this.set({ activity: 'preparing', pressed: { ...shown, asked }, sending, message: noMessage });
      let isQueued = false;
      const enqueue = (send: () => Promise<void>) => {
        isQueued = true;
        this.lastBatchAt = surroundings.now();
        this.becomeIdle();
        return this.sendQueue(async () => (isWanted() ? send() : undefined));
      };
      try {
        await submit({ isCurrent: isWanted, enqueue, pictures, history: () => this.history() });
      } finally {
        // After queueing, the activity may be the next batch's.
        if (!isQueued) this.becomeIdle();
        this.set({ sending: this.state.sending.filter((id) => !ids.includes(id)) });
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

  /** A form can have a hundred pictures, and thousands of poses. */
  private pictures(): readonly BatchPicture[] {
    const { state } = this;
    if (this.listed.state !== state) this.listed = { state, pictures: this.order() };
    return this.listed.pictures;
  }

  private history(): GenerationTask[] {
    const stored = pageHistory(this.page, this.options.businessMode, this.tasks());
    return knownRequests(this.runners, this.state.sending, stored);
  }

  private warnWhile(isTrue: () => boolean, text: string): void {
    const message: Message = { text, tone: 'warning' };
    this.set({ message });
    const check = () => {
      if (this.state.message !== message) return;
      if (isTrue()) surroundings.after(CHECK_MS, check);
      else this.set({ message: noMessage });
    };
    surroundings.after(CHECK_MS, check);
  }

  private becomeIdle(): void {
    const isRefusal = this.state.message.text === BUSY_REFUSALS[this.page];
    this.set({ activity: 'idle', pressed: null, ...(isRefusal && { message: noMessage }) });
    void this.cancelWhenIdle();
  }

  private assertIdle(): void {
    this.assertCurrent();
    if (this.isBusy) throw new UserRefusal(BUSY_REFUSALS[this.page]);
  }
}
