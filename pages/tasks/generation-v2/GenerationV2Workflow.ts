import { createStore } from 'zustand/vanilla';
import { shallow } from 'zustand/vanilla/shallow';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { pageLabel } from '../../../contracts/values/workNames';
import { outputFolderRefusal } from '../../api/outputFolders';
import { announceQuotaChange } from '../../api/quotaChange';
import { currentAccountScope } from '../../base/accountScope';
import { announce, announced } from '../../base/announce';
import { surroundings } from '../../base/surroundings';
import { type Message, noMessage } from '../../ui/Tone';
import { type GenerationTask, isUnsaved } from '../records/GenerationTask';
import {
  loadGenerationTasks,
  mirrorPendingRecord,
  pageHistory,
  storedTask,
  TASK_STORE_CHANGE_EVENT,
  writeTogether,
} from '../records/generationTaskStore';
import { whileOrdered } from '../records/orderedPictures';
import { isAt, repeatingOf } from '../records/requestStage';
import { unansweredFor } from '../records/unansweredRequests';
import { watchUntil } from '../records/watchUntil';
import { needsOtherFolder, SAVED_AGAIN } from '../saving/saveResults';
import { advanceImageRequest } from './advanceImageRequest';
import { batchMessage, hasBatchFailed } from './batchMessage';
import { CapabilityWatch } from './CapabilityWatch';
import {
  type BuildRequests,
  buildBatchRequests,
  choosePictureRequests,
  movedTo,
  pressedPictures,
} from './chooseRequests';
import {
  createImageRequestCoordinator,
  type ImageRequestCoordinator,
  type QuoteReview,
} from './createImageRequestCoordinator';
import type { ImageCalls, ImageRequestContext, ImageRequestTexts } from './ImageRequestContext';
import { ImageRequestFollower, type StepOutcome } from './ImageRequestFollower';
import { ImageRequestList } from './ImageRequestList';
import { capabilityWorkflowOf, type ImageWorkflow } from './imageWorkflows';
import { eventTones, resultTone } from './messageTones';
import { asWaiting, isUnsent, type PendingImageRequest } from './PendingImageRequest';
import { allRequests, isPressRefused } from './planOrder';
import { ResultPreview } from './ResultPreview';
import { saveFinishedTask } from './saveFinishedTask';
import {
  type BatchHandoff,
  emptyState,
  type QuoteOptions,
  type WorkflowPage,
  type WorkflowState,
} from './WorkflowState';

/** The service refuses these requests as they are, and would refuse them every time. */
const FAULTY_REQUEST = [400, 404, 410, 413, 415, 422];

const TRY_AGAIN_MS = 5_000;

/** The requests whose cards say something else. */
function untoldOf(entries: readonly PendingImageRequest[]): PendingImageRequest[] {
  if (entries.length === 0) return [];
  const told = new Map(loadGenerationTasks().map(({ id, status }) => [id, status]));
  return entries.filter(({ id, status }) => told.get(id) !== status);
}

/**
 * A page's v2 image requests: prepares, quotes and sends them, polls them and saves their pictures. All state is
 * in the journal, so a new instance resumes where the last one stopped. One instance serves one page and one
 * sign-in.
 */
export class GenerationV2Workflow {
  private readonly store = createStore<WorkflowState>(() => emptyState);
  private readonly page: () => WorkflowPage;
  private readonly list: ImageRequestList;
  private readonly context: ImageRequestContext;
  private readonly capabilities: CapabilityWatch;
  private readonly follower: ImageRequestFollower;
  private isStarted = false;
  private operation: 'none' | 'preparing' | 'sending' | 'other' = 'none';
  /** The last order, but for batches. */
  private order = { isCancelled: false };
  /** It made the review that waits for `confirmQuote`. */
  private reviewer: ImageRequestCoordinator | null = null;
  /** Requests cancelled while they were being prepared. */
  private givenUp: { ids?: readonly string[] } | null = null;
  /** Requests of batches that wait in the page's send queue. */
  private readonly queued = new Set<string>();
  private readonly preview: ResultPreview;
  /** Requests whose pictures the user wants saved now. */
  private readonly wanted = new Set<string>();
  /** The last message about a request that is still open. */
  private told: { id: string; message: Message } | null = null;
  /** The revision of the form at the last press. How its requests end is told until the form changes. */
  private pressed = -1;
  /** Why the last press failed. */
  private refusal: Message | null = null;
  private stopWatching = () => {};

  constructor(options: {
    apiClient: ImageCalls;
    businessMode: BusinessMode;
    pendingWorkflow: ImageWorkflow;
    texts?: ImageRequestTexts;
    page: () => WorkflowPage;
  }) {
    const { apiClient: api, businessMode, pendingWorkflow: workflow, texts, page } = options;
    const scope = currentAccountScope();
    this.page = page;
    this.preview = new ResultPreview(page);
    this.list = new ImageRequestList({
      businessMode,
      workflow,
      scope,
      isOpen: () => this.isStarted,
      onChange: (pending) => this.change({ pending }),
    });
    this.context = { api, list: this.list, report: this.report, texts };
    this.capabilities = new CapabilityWatch(api, capabilityWorkflowOf(workflow), (capability) =>
      this.change({ capability }),
    );
    this.follower = new ImageRequestFollower((id) => this.takeStep(id));
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  start(): void {
    this.isStarted = true;
    this.follower.resume();
    surroundings.events.addEventListener(TASK_STORE_CHANGE_EVENT, this.forgetSaved);
    this.change({ busy: this.operation !== 'none' });
    void this.attempt(() => writeTogether(() => this.list.read().forEach(mirrorPendingRecord)));
    void this.takeUp();
    this.capabilities.start();
  }

  stop(): void {
    this.isStarted = false;
    surroundings.events.removeEventListener(TASK_STORE_CHANGE_EVENT, this.forgetSaved);
    this.follower.stop();
    this.capabilities.stop();
    this.stopWatching();
  }

  refreshCapability = (): Promise<boolean> => this.capabilities.checkAnew();

  /**
   * Spends points: prices and sends the pictures that a press asks for. `build` makes the requests that earlier presses
   * haven't made.
   */
  beginQuote = async (build: BuildRequests, options: QuoteOptions): Promise<QuoteReview | undefined> => {
    const { asked, outputDir, allowsAnother, quoteOnly } = options;
    const choose = async () => {
      // Decided at the press: an answer that comes a moment later doesn't turn an impatient press into a new order.
      const keys = pressedPictures(this.list, asked, allowsAnother);
      await this.assertAvailable();
      return choosePictureRequests(this.list, build, keys, outputDir);
    };
    const review = await this.sendOrder(asked, choose, { quoteOnly, dependsOnForm: true });
    const { workflow, businessMode } = this.list;
    this.endRefusal(() => {
      const history = pageHistory(workflow.page, businessMode);
      const { pending } = this.state;
      return allowsAnother
        ? !unansweredFor(asked, allRequests(pending, history))
        : !isPressRefused(asked, pending, history);
    });
    return review;
  };

  confirmQuote = async (): Promise<void> => {
    await this.operate('preparing', async () => {
      const { review } = this.state;
      if (!review || !this.reviewer) throw new UserRefusal('本次准备已失效，请重新点击生成');
      await this.send(this.reviewer, review);
    });
  };

  /** Spends points if none of the requests was sent: prices and sends them as they are. Otherwise queries the sent ones. */
  recoverPending = (
    ids?: readonly string[],
    { quoteOnly, outputDir }: Pick<QuoteOptions, 'quoteOnly' | 'outputDir'> = {},
  ): Promise<QuoteReview | undefined> =>
    this.attempt(() => {
      const requests = this.chosen(ids);
      const sent = requests.filter((entry) => !isUnsent(entry));
      if (sent.length > 0) void this.follower.followAnew(sent.map(({ id }) => id));
      if (sent.length > 0 || requests.length === 0) return undefined;
      const keys = requests.flatMap(({ details }) => details?.pictureKey ?? []);
      return this.sendOrder(keys, async () => movedTo(outputDir, requests), { quoteOnly });
    });

  /**
   * Prices and sends a new batch of the outfit or pose page. The form is free once the batch is priced; its requests
   * leave when `handoff` gives them their turn.
   */
  sendBatch = async (batchId: string, build: BuildRequests, handoff: BatchHandoff): Promise<void> => {
    const { draftRevisionRef } = this.page();
    let isQuoted = false;
    const coordinator = createImageRequestCoordinator({
      ...this.context,
      readCapabilities: this.capabilities.read,
      isDraftCurrent: (revision) =>
        handoff.isCurrent() && (isQuoted || revision === draftRevisionRef.current),
      isStopped: () => !handoff.isCurrent(),
    });
    const review = await this.operate('preparing', async () => {
      const revision = draftRevisionRef.current;
      const requests = await buildBatchRequests(this.list, build, batchId);
      const quoted = await this.quoteBatch(coordinator, requests, revision);
      isQuoted = true;
      for (const { id } of quoted.tasks) this.queued.add(id);
      return quoted;
    });
    if (!review) return;
    try {
      await handoff.enqueue(() => this.deliver(coordinator, review));
    } finally {
      for (const { id } of review.tasks) this.queued.delete(id);
      await this.takeUp();
    }
  };

  /** Cancels unsent requests. Sent ones may cost points and are polled to their end. */
  cancelPending = (ids?: readonly string[]): Promise<void> =>
    this.attempt(async () => {
      if (!this.list.isCurrent) return;
      if (this.operation !== 'preparing' && this.cancellable(ids).length === 0) {
        return this.tell({ text: '已发出的任务不能放弃，系统会继续查询结果', tone: 'warning' });
      }
      this.stopOrder();
      this.change({ review: null });
      if (this.operation === 'none') {
        await this.operate('other', async () => this.dropUnsent(ids));
      } else {
        this.givenUp = { ids };
        this.tell({ text: '已停止后续提交，正在结束当前准备操作', tone: 'working' });
      }
    });

  /** Cancels the unsent requests for pictures that another order replaces, also while that one is being sent. */
  cancelReplaced = (pictureKeys: readonly string[]): Promise<void> =>
    this.attempt(() =>
      this.cancel(
        this.cancellable().filter(({ details }) => pictureKeys.includes(details?.pictureKey ?? '')),
      ),
    );

  /** The form has changed: nothing that is being prepared for it may be sent. Priced requests may. */
  invalidateQuote = (): void => {
    this.page().draftRevisionRef.current += 1;
    // What the last press lacked may be there now, and what it has made is another product's.
    const { message } = this.state;
    if (message === this.refusal || message.tone === 'success') this.change({ message: noMessage });
  };

  /** Nothing more is sent of the current order. */
  stopOrder = (): void => {
    this.order.isCancelled = true;
    this.invalidateQuote();
  };

  selectTask = (task: GenerationTask, images = task.resultImages ?? []): void => {
    if (!this.list.isCurrent || task.storageAccountScope !== this.list.scope.accountScope) return;
    this.preview.selected = task;
    this.preview.show(task, images);
  };

  /**
   * Saves the pictures of the selected task: all of them, whatever was saved before. Those that its own folder doesn't
   * take go into the one that the form shows.
   */
  saveSelected = (formFolder = ''): Promise<void> => {
    const { selected } = this.preview;
    const folder = outputFolderRefusal(formFolder) ? '' : formFolder.trim();
    return selected && isUnsaved(selected) && folder
      ? this.save({ ...selected, outputDir: folder }, folder)
      : this.save(selected, undefined, folder);
  };

  /** The same for a task whose `outputDir` the user has just chosen. */
  saveTask = (task: GenerationTask): Promise<void> => this.save(task, task.outputDir);

  /** `spare`: for a finished task whose folder is full or gone. */
  private async save(task: GenerationTask | null, folder?: string, spare?: string): Promise<void> {
    await this.operate('other', async () => {
      if (!task) throw new UserRefusal('请先选择需要保存的任务');
      if (this.follower.isAsking(task.id))
        return this.change({ message: { text: '正在查询和保存原任务结果', tone: 'working' } });
      const entry = this.list.find(task.id);
      if (!entry) {
        const saved = await saveFinishedTask(task, folder).catch((error) => {
          if (!spare || !needsOtherFolder(failureMessage(error))) throw error;
          return saveFinishedTask(task, spare);
        });
        const text = isAt(task, 'saved') ? SAVED_AGAIN : saved.message;
        if (text) announce(`${this.label}：${text}`);
        return this.showResult(saved, saved.resultImages, { text });
      }
      const { outputDir = '' } = task;
      if (outputDir.trim() && outputDir !== entry.outputDir) this.list.update(entry.id, { outputDir });
      this.wanted.add(entry.id);
      await this.follower.followAnew([entry.id]);
    });
  }

  /** That a press would pay twice is said until it wouldn't. */
  private endRefusal(isTaken: () => boolean): void {
    const { message } = this.state;
    if (message !== this.refusal || message.reason !== 'repeated') return;
    this.stopWatching();
    this.stopWatching = watchUntil(isTaken, () => {
      if (this.state.message === message) this.change({ message: noMessage });
    });
  }

  private get state(): WorkflowState {
    return this.store.getState();
  }

  private get label(): string {
    return pageLabel(this.list.workflow.page, this.list.businessMode);
  }

  private change(changes: Partial<WorkflowState>): void {
    if (!this.list.isCurrent) return;
    const { pending } = this.state;
    // The journal makes a new list at every read.
    const isSame = changes.pending && shallow(changes.pending, pending);
    this.store.setState(isSame ? { ...changes, pending } : changes);
  }

  /** Runs a step whose failure becomes the page's message. */
  private async attempt<Result>(
    step: () => Promise<Result> | Result,
    word = failureMessage,
  ): Promise<Result | undefined> {
    try {
      return await step();
    } catch (error) {
      this.tell(word(error));
      return undefined;
    }
  }

  private tell(message: Message): void {
    this.change({ message });
    if (this.list.isCurrent) this.page().onNotice?.(message);
  }

  /** One operation at a time. */
  private async operate<Result>(
    operation: 'preparing' | 'other',
    step: () => Promise<Result>,
  ): Promise<Result | undefined> {
    if (!this.list.isCurrent) return undefined;
    if (this.operation !== 'none') {
      this.change({ message: { text: '原操作正在进行，请勿重复提交', tone: 'warning' } });
      return undefined;
    }
    this.operation = operation;
    if (operation === 'preparing') this.pressed = this.page().draftRevisionRef.current;
    this.change({ busy: true, message: noMessage });
    const word = (error: unknown) => {
      this.refusal = announced(this.label, failureMessage(error));
      return this.refusal;
    };
    const result = await this.attempt(
      () =>
        step().catch((error) => {
          // The cancellation says what became of it.
          if (!this.givenUp || operation === 'other') throw error;
          return undefined;
        }),
      word,
    );
    const { givenUp } = this;
    this.givenUp = null;
    if (givenUp) await this.attempt(() => this.dropUnsent(givenUp.ids));
    this.operation = 'none';
    this.change({ busy: false });
    await this.takeUp();
    return result;
  }

  private async assertAvailable(): Promise<void> {
    if (!(await this.capabilities.check())) throw new UserRefusal(this.state.capability.message);
  }

  private refresh(): Promise<void> {
    return this.attempt(() => {
      if (this.list.isCurrent) this.change({ pending: this.list.read() });
    });
  }

  private async takeStep(id: string): Promise<StepOutcome> {
    const byUser = this.wanted.delete(id);
    const outcome = await this.attempt(() =>
      advanceImageRequest(this.context, id, {
        claim: (taskId) => this.follower.claim(id, taskId),
        prepareResult: this.page().prepareResult,
        show: (task, images) => this.showResult(task, images, { text: batchMessage(task), byUser }),
        byUser,
      }).catch((error): StepOutcome => {
        // Its end was found elsewhere meanwhile, such as by the history.
        if (!this.list.find(id)) return 'ended';
        throw error;
      }),
    );
    await this.refresh();
    // Another sign-in has a workflow of its own, which waits for these requests.
    return this.list.isCurrent ? (outcome ?? 'failed') : 'ended';
  }

  /** Polls every sent request, and marks the cards of unsent ones as waiting for the user. */
  private takeUp(): Promise<void> {
    return this.attempt(() => {
      if (!this.list.isCurrent) return;
      const pending = this.list.read();
      this.change({ pending });
      const waiting = pending.filter(
        (entry) => this.operation === 'none' && !this.queued.has(entry.id) && isUnsent(entry),
      );
      const untold = untoldOf(waiting.map(asWaiting));
      if (untold.length > 0) writeTogether(() => untold.forEach(mirrorPendingRecord));
      // While storage is full, their cards keep the in-progress status.
      if (untoldOf(untold).length > 0) surroundings.after(TRY_AGAIN_MS, () => void this.takeUp());
      void this.follower.follow(pending.filter((entry) => !isUnsent(entry)).map(({ id }) => id));
    });
  }

  private chosen(ids?: readonly string[]): PendingImageRequest[] {
    return this.list.read().filter(({ id }) => !ids || ids.includes(id));
  }

  private cancellable(ids?: readonly string[]): PendingImageRequest[] {
    return this.chosen(ids).filter((entry) => isUnsent(entry));
  }

  private cancel(entries: readonly PendingImageRequest[]): void {
    this.list.drop(entries, '已取消生成', this.context.texts?.cancelled ?? '未提交生成，已取消此请求');
  }

  private dropUnsent(ids?: readonly string[]): void {
    this.cancel(this.cancellable(ids));
    this.change({ review: null });
    this.tell({ text: '已取消未提交的生成请求', tone: 'neutral', reason: 'cancelled' });
  }

  /**
   * Prices the chosen requests and sends those that got a price, or holds them for `confirmQuote`. Until they are
   * priced, an edit of the form stops them if they depend on it.
   */
  private sendOrder(
    pictureKeys: readonly string[],
    choose: () => Promise<PendingImageRequest[]>,
    { quoteOnly = false, dependsOnForm = false },
  ): Promise<QuoteReview | undefined> {
    const { list, page } = this;
    const order = { isCancelled: false };
    let isFormNeeded = dependsOnForm;
    const coordinator = createImageRequestCoordinator({
      ...this.context,
      readCapabilities: this.capabilities.read,
      isDraftCurrent: (revision) =>
        !order.isCancelled && (!isFormNeeded || revision === page().draftRevisionRef.current),
      isStopped: () => order.isCancelled,
      isEachAlone: true,
    });
    const send = async () => {
      this.order = order;
      const revision = page().draftRevisionRef.current;
      const requests = await choose();
      this.change({ review: null });
      const review = await coordinator.quote(requests, revision);
      isFormNeeded = false;
      const [failure] = review.failures;
      for (const { entry, error } of review.failures) this.dropFaulty([entry], error);
      if (failure && review.tasks.length === 0) throw failure.error;
      if (quoteOnly) {
        this.reviewer = coordinator;
        this.change({ review });
        return review;
      }
      await this.send(coordinator, review);
      if (failure) {
        const { text, reason } = failureMessage(failure.error);
        throw new UserRefusal(`${review.failures.length} 张未提交：${text}`, { reason });
      }
      return undefined;
    };
    return this.operate('preparing', () =>
      whileOrdered([list.workflow.page, list.businessMode], pictureKeys, send),
    );
  }

  private quoteBatch(
    coordinator: ImageRequestCoordinator,
    requests: readonly PendingImageRequest[],
    revision: number,
  ): Promise<QuoteReview> {
    return coordinator.quote(requests, revision).catch((error) => {
      this.dropFaulty(this.chosen(requests.map(({ id }) => id)), error);
      throw error;
    });
  }

  /** The service would refuse these prices every time, so the next press makes new requests. */
  private dropFaulty(requests: readonly PendingImageRequest[], error: unknown): void {
    if (error instanceof ApiRequestError && FAULTY_REQUEST.includes(error.status))
      this.list.drop(requests, '报价失败', error.message);
  }

  private send(coordinator: ImageRequestCoordinator, review: QuoteReview): Promise<void> {
    this.operation = 'sending';
    return this.deliver(coordinator, review);
  }

  private async deliver(
    coordinator: ImageRequestCoordinator,
    { reviewKey, tasks }: QuoteReview,
  ): Promise<void> {
    const message: Message = {
      text: '正在提交生成，最终消耗以服务端回执为准',
      tone: 'working',
      isAnnounced: true,
    };
    this.change({ review: null, message });
    const ids = tasks.map(({ id }) => id);
    await this.follower.whileSending(ids, () => coordinator.confirm(reviewKey));
    // The count of open requests tells the rest.
    if (this.state.message === message) this.change({ message: noMessage });
  }

  /** Reports a change to the request's card, the balance and the page. */
  private report: ImageRequestContext['report'] = (state, task, message) => {
    this.list.assertCurrent();
    if (message && message !== task.message) mirrorPendingRecord({ ...task, message });
    // Claim the task id in the same tick in which it is stored, before recovery can pick it up.
    if (task.taskId) this.follower.claim(task.id, task.taskId);
    const hasEnded = state === 'result_ready' || state === 'terminal_failed';
    if (hasEnded && !isAt(task, 'unsaved')) announceQuotaChange();
    const text = message || (state === 'terminal_failed' && hasBatchFailed(task) && task.message);
    const reason = text === task.message ? task.reason : undefined;
    const tone = eventTones[state];
    const isEnd = state === 'rejected' || state === 'terminal_failed';
    const isOutdated = isEnd && this.pressed !== this.page().draftRevisionRef.current;
    if (text && tone && !isOutdated) {
      this.tellOf(task, { text, tone, reason, isAnnounced: true });
      if (isEnd || isUnsent(task)) this.refusal = this.state.message;
    }
    // The service answers again. What was said of unsaved pictures stays until they are saved.
    else if (task.id === this.told?.id && !isUnsaved(task)) this.forgetTold();
    const event = { task, state, message };
    queueMicrotask(() => this.page().onEvent?.(event));
    return event;
  };

  private showResult = (
    task: GenerationTask,
    images: string[] = [],
    { text = task.message ?? '', byUser = true } = {},
  ): void => {
    this.list.assertCurrent();
    this.preview.show(task, images);
    if (isAt(task, 'saving')) return;
    const message: Message = { text, tone: resultTone(task), isAnnounced: true };
    // The form has to say what another order of these pictures means.
    if (repeatingOf(task) === 'lost' && !byUser) task.id === this.told?.id && this.forgetTold();
    else if (isUnsaved(task)) this.tellOf(task, message);
    // While the page is hidden, nobody has seen that its last order wasn't sent.
    else if (this.state.message.reason !== 'outdated') this.change({ message });
  };

  private tellOf({ id }: GenerationTask, message: Message): void {
    this.told = { id, message };
    this.change({ message });
  }

  private forgetTold(): void {
    if (this.told?.message === this.state.message) this.change({ message: noMessage });
  }

  /** The user can save the pictures from a card or the history meanwhile. */
  private forgetSaved = (): void => {
    const { id = '', message } = this.told ?? {};
    const task = message === this.state.message ? storedTask(id) : undefined;
    if (task && isAt(task, 'saved')) this.forgetTold();
  };
}
