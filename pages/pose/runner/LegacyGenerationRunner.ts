import { createStore } from 'zustand/vanilla';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { createLimiter } from '../../../contracts/values/createLimiter';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { waitBriefly } from '../../base/waitBriefly';
import type { BatchHandoff } from '../../tasks/generation-v2/WorkflowState';
import {
  isUnsentLegacyTask,
  type LegacyPendingRequest,
  type LegacyRunnerPage,
  pairIdentityKey,
} from '../../tasks/pose-receipts/legacyJournal';
import { whileQueued } from '../../tasks/pose-receipts/poseGenerationTasks';
import {
  findPoseTerminalReceipt,
  isPoseReceiptSettled,
  loadPoseTerminalReceipts,
  overlayPoseTerminalReceipt,
} from '../../tasks/pose-receipts/poseTerminalReceipts';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { writeTogether } from '../../tasks/records/generationTaskStore';
import { type Message, noMessage } from '../../ui/Tone';
import { advanceLegacyRequest, resumeLegacyRequests } from './advanceLegacyRequest';
import { endUnchargedRequests } from './endUnchargedRequests';
import { LegacyRequestList } from './LegacyRequestList';
import { type LegacyCalls, type LegacyLifecycleEvent, RunnerContext } from './RunnerContext';
import { saveSelectedResult } from './saveSelectedResult';
import { isSendable, sendLegacyRequest } from './sendLegacyRequest';

interface LegacyRunnerOptions {
  apiClient: LegacyCalls;
  businessMode: BusinessMode;
  page: LegacyRunnerPage;
  /** Raised by the page whenever its form changes. */
  draftRevisionRef: { current: number };
  onEvent?(event: LegacyLifecycleEvent): void;
  onPreview?(task: GenerationTask, images: string[]): void;
}

/** Stored requests that wait for `confirmQuote`. The service prices legacy requests only when they arrive. */
interface LegacyQuoteReview {
  reviewKey: string;
  totalPoints: null;
  tasks: readonly LegacyPendingRequest[];
  revision: number;
}

interface LegacyRunnerState {
  /** The requests whose outcome is open. */
  readonly pending: readonly GenerationTask[];
  /** Pose requests that were stored and never sent. */
  readonly resumable: readonly GenerationTask[];
  readonly review: LegacyQuoteReview | null;
  readonly busy: boolean;
  readonly message: Message;
}

const MAX_BATCH = 100;
const OUTFIT_STEPS_AT_ONCE = 4;

const isOpen = (record: GenerationTask): boolean => !isPoseReceiptSettled(findPoseTerminalReceipt(record));

function stoppedMessage({ details, message }: LegacyPendingRequest): string {
  if (details.legacyLookupEvidence === 'not_found')
    return '原请求已发送但长期未找到，已停止自动查询；请联系客服核查，勿重复提交';
  return message || '原请求已停止等待，请查看任务详情并核查后再操作';
}

/**
 * Sends, follows and saves the outfit and pose-generation requests to legacy models. A batch is stored before its
 * first request leaves, and each request is marked just before it leaves; a marked request is only ever looked up.
 * One instance serves one page, business mode and sign-in.
 */
export class LegacyGenerationRunner {
  private readonly store = createStore<LegacyRunnerState>(() => ({
    pending: [],
    resumable: [],
    review: null,
    busy: false,
    message: noMessage,
  }));
  private readonly draftRevision: { current: number };
  private readonly list: LegacyRequestList;
  private readonly run: RunnerContext;
  private receiptsLoaded: Promise<void> = Promise.resolve();
  private isOperating = false;
  private reviewCount = 0;
  private selected: GenerationTask | undefined;
  /** Why the last operation failed. */
  private refusal: Message | null = null;
  /** Requests whose cancellation is being stored; a queued batch must not send them meanwhile. */
  private readonly cancelling = new Set<string>();

  constructor(options: LegacyRunnerOptions) {
    this.draftRevision = options.draftRevisionRef;
    this.list = new LegacyRequestList(options.businessMode, options.page);
    // Each answer may rewrite the journal, and a hundred at once would freeze the page. Pose has its own throttle.
    const limit = createLimiter(this.list.isPose ? Infinity : OUTFIT_STEPS_AT_ONCE);
    this.run = new RunnerContext(options.apiClient, this.list, {
      step: (id) => limit(() => waitBriefly(advanceLegacyRequest(this.run, id).then(() => this.refresh()))),
      show: (text, tone, reason) => this.change({ message: { text, tone, reason } }),
      onEvent: (event) => {
        this.refresh();
        queueMicrotask(() => options.onEvent?.(event));
      },
      onPreview: (task, images) => queueMicrotask(() => options.onPreview?.(task, images)),
    });
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  start(): void {
    const { list } = this;
    list.isOpen = true;
    if (!list.isCurrent) return;
    if (list.isPose)
      this.receiptsLoaded = loadPoseTerminalReceipts(list.scope.accountScope, list.businessMode);
    this.change({ busy: this.isOperating });
    this.refresh();
    void this.receiptsLoaded
      .then(() => {
        this.refresh();
        return resumeLegacyRequests(this.run);
      })
      .catch(() => this.change({ message: { text: '部分原任务暂时无法恢复', tone: 'error' } }))
      .then(() => this.refresh());
  }

  stop(): void {
    this.list.isOpen = false;
    this.run.timers.cancelAll();
  }

  /**
   * Stores the records that `build` makes, then sends them. With a gate the sending is queued behind the page's
   * earlier batches, and its failure reaches the caller. Resolves to the ids, or to nothing when the batch is refused.
   */
  submitTasks = async (
    build: () => Promise<GenerationTask[]>,
    gate?: BatchHandoff,
  ): Promise<string[] | undefined> => {
    const records = await this.runExclusive(async () => {
      this.list.assertWritable();
      const assertDraft = this.draftCheck(this.draftRevision.current);
      const built = await build();
      assertDraft();
      const stored = this.storeBatch(built, Boolean(gate));
      this.change({ review: null });
      if (!gate) await this.dispatch(stored, this.list.isPose ? assertDraft : undefined);
      return stored;
    });
    if (records && gate) {
      const assertWanted = () => {
        if (!gate.isCurrent()) throw new UserRefusal('本批尚未提交的任务已停止');
      };
      await whileQueued(records, () => gate.enqueue(() => this.dispatch(records, assertWanted)));
    }
    return records?.map(({ id }) => id);
  };

  /** Stores requests for the user to confirm: those left unsent, else the ones that `build` makes. */
  beginQuote = (build: () => Promise<GenerationTask[]>): Promise<LegacyQuoteReview | undefined> =>
    this.runExclusive(async () => {
      const { list } = this;
      list.assertWritable();
      const revision = this.draftRevision.current;
      let tasks = this.unsent();
      if (tasks.length === 0) {
        const built = await build();
        this.draftCheck(revision)();
        if (built.length === 0) throw new UserRefusal('请先选择换装组合');
        if (!built.every(isUnsentLegacyTask)) throw new UserRefusal('原任务已提交，系统将继续查询');
        tasks = this.storeBatch(built, false, '此模型与配对已有处理中任务，不能重复提交');
      }
      const { accountScope, generation } = list.scope;
      const reviewKey = `${accountScope}:${generation}:legacy-${++this.reviewCount}`;
      const review = { reviewKey, totalPoints: null, tasks, revision };
      this.change({ review });
      return review;
    });

  /** Sends the reviewed requests. A review can be confirmed once. */
  confirmQuote = (): Promise<void> =>
    this.runExclusive(async () => {
      const { review } = this.getState();
      if (!review) throw new UserRefusal('本次换装准备已失效，请重新点击生成');
      this.change({ review: null });
      const assertDraft = this.draftCheck(review.revision);
      assertDraft();
      if (review.tasks.some((task) => JSON.stringify(this.list.find(task.id)) !== JSON.stringify(task)))
        throw new UserRefusal('换装参数已变化，请重新点击生成');
      await this.dispatch(review.tasks, assertDraft);
    });

  /** Sends pose requests that a restart left unsent, exactly as they were stored. */
  continueUnsubmitted = (ids?: readonly string[]): Promise<string[] | undefined> =>
    this.runExclusive(async () => {
      if (!this.list.isPose) throw new UserRefusal('只能在姿势参考生图继续原请求');
      this.list.assertWritable();
      if (!globalThis.orvanta) throw new UserRefusal('当前环境无法保存图片，请在桌面客户端继续');
      const records = this.unsent(ids);
      await whileQueued(records, () => this.dispatch(records));
      return records.map(({ id }) => id);
    });

  /** Drops what was never sent. What was sent may cost points, and is followed to its end. */
  cancelPending = (ids?: readonly string[]): Promise<void> =>
    this.runExclusive(async () => {
      const records = this.unsent(ids);
      this.invalidateQuote();
      if (records.length === 0)
        return this.change({
          message: { text: '已发出的换装任务不能放弃，系统会继续查询', tone: 'warning' },
        });
      const note = await this.cancel(records);
      this.change({
        message: { text: `已取消未提交的换装请求${note}`, tone: note ? 'warning' : 'neutral' },
      });
    });

  /** Cancels the unsent requests for pictures that another order replaces, also while that one is being sent. */
  cancelReplaced = async (pictureKeys: readonly string[]): Promise<void> => {
    const isReplaced = ({ details }: LegacyPendingRequest) => pictureKeys.includes(details.pictureKey ?? '');
    try {
      await this.cancel(this.unsent().filter(isReplaced));
    } catch (error) {
      this.run.showError(error);
    }
    this.refresh();
  };

  /** Asks about sent requests now, and retries failed saves. */
  recoverPending = async (ids?: readonly string[]): Promise<void> => {
    if (!this.list.isCurrent) return;
    try {
      await this.receiptsLoaded;
      this.change({ review: null });
      const unsaved = this.list
        .carried()
        .filter((record) => isOpen(record) && (!ids || ids.includes(record.id)));
      await runWithConcurrency([...this.list.read(ids), ...unsaved], async (record) => {
        if (isSendable(this.run, record))
          this.change({ message: { text: '任务尚未提交，请确认后再生成', tone: 'warning' } });
        else if (record.generationSubmissionState === 'support_required')
          this.change({ message: { text: stoppedMessage(record), tone: 'warning' } });
        else await advanceLegacyRequest(this.run, record.id, true);
      });
    } catch (error) {
      this.run.showError(error);
    }
    this.refresh();
  };

  /** The task's `outputDir` is where `saveSelected` saves it. */
  selectTask = (task: GenerationTask, images = task.resultImages): void => {
    const { list } = this;
    if (!list.isCurrent) return;
    const isOwn =
      task.page === list.page &&
      task.businessMode === list.businessMode &&
      task.storageAccountScope === list.scope.accountScope;
    if (!isOwn) throw new UserRefusal('批量换装恢复记录身份不完整');
    this.selected = { ...task, resultImages: images };
  };

  saveSelected = (): Promise<void> =>
    this.runExclusive(async () => {
      if (!this.selected) throw new UserRefusal('请先选择换装结果');
      await saveSelectedResult(this.run, this.selected);
    });

  /** The form has changed: a batch that is still being built is not stored. */
  invalidateQuote = (): void => {
    this.draftRevision.current += 1;
    const { review, message } = this.getState();
    if (review) this.change({ review: null });
    // What the last press lacked may be there now, and what it has made is another form's.
    if (message === this.refusal || message.tone === 'success') this.change({ message: noMessage });
  };

  private async cancel(records: readonly LegacyPendingRequest[]): Promise<string> {
    for (const { id } of records) this.cancelling.add(id);
    try {
      return await endUnchargedRequests(this.run, records, 'cancelled', '尚未提交，已取消此请求');
    } finally {
      for (const { id } of records) this.cancelling.delete(id);
    }
  }

  private draftCheck(revision: number): () => void {
    return () => {
      this.list.assertCurrent();
      if (revision !== this.draftRevision.current) throw new UserRefusal('换装参数已变化，请重新提交新任务');
    };
  }

  private change(changes: Partial<LegacyRunnerState>): void {
    if (this.list.isCurrent) this.store.setState(changes);
  }

  private refresh(): void {
    if (!this.list.isCurrent) return;
    try {
      const pending = this.list.read().filter(isOpen).map(overlayPoseTerminalReceipt);
      this.change({ pending, resumable: this.list.isPose ? this.unsent() : [] });
    } catch (error) {
      this.run.showError(error);
    }
  }

  private unsent(ids?: readonly string[]): LegacyPendingRequest[] {
    return this.list.read(ids).filter((record) => isSendable(this.run, record));
  }

  /** One operation at a time. Its failure becomes the message. */
  private async runExclusive<Result>(operation: () => Promise<Result>): Promise<Result | undefined> {
    if (!this.list.isCurrent || this.isOperating) return undefined;
    this.isOperating = true;
    this.change({ busy: true, message: noMessage });
    try {
      await this.receiptsLoaded;
      this.list.assertCurrent();
      return await operation();
    } catch (error) {
      this.run.showError(error);
      this.refusal = this.getState().message;
      return undefined;
    } finally {
      this.isOperating = false;
      this.refresh();
      this.change({ busy: false });
    }
  }

  private storeBatch(
    built: readonly GenerationTask[],
    isGated: boolean,
    pairRefusal = '此模型与配对已有处理中任务，系统会继续查询，不能重复提交',
  ): LegacyPendingRequest[] {
    const { list } = this;
    if (built.length < 1 || built.length > MAX_BATCH)
      throw new UserRefusal('每批换装需要1–100个任务，请减少组合或分批提交');
    if (!globalThis.orvanta) throw new UserRefusal('当前环境无法保存图片，请在桌面客户端生成');
    const records = built.map(list.checked);
    const ids = new Set(records.map(({ id }) => id));
    const pairs = new Set(records.map(pairIdentityKey));
    if (!records.every(isUnsentLegacyTask) || ids.size < records.length || pairs.size < records.length) {
      throw new UserRefusal('本批存在重复或已提交的换装任务，不能重复提交');
    }
    const batches = new Set(records.map(({ generationBatchId }) => generationBatchId));
    // A queued outfit batch may repeat a pair of an earlier batch on purpose.
    const blocksPair = (other: LegacyPendingRequest) =>
      list.isPose ? isOpen(other) : !isGated || batches.has(other.generationBatchId);
    const earlier = list.read();
    if (
      earlier.some((other) => ids.has(other.id) || (pairs.has(pairIdentityKey(other)) && blocksPair(other)))
    ) {
      throw new UserRefusal(pairRefusal);
    }
    const stored = list.write([...earlier, ...records]).slice(earlier.length);
    writeTogether(() => stored.forEach(list.mirror));
    return stored;
  }

  private async dispatch(records: readonly LegacyPendingRequest[], assertWanted?: () => void): Promise<void> {
    await runWithConcurrency(records, async (record) => {
      this.list.assertStorageSound();
      assertWanted?.();
      if (!this.cancelling.has(record.id)) await sendLegacyRequest(this.run, record);
    });
  }
}
