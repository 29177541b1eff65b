import { createStore } from 'zustand/vanilla';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { fileBaseName, safeFolderName } from '../../../contracts/values/safeFilePart';
import { twoDigits } from '../../../contracts/values/twoDigits';
import type { AccountSession } from '../../api/AccountSession';
import { joinPath } from '../../api/outputFolders';
import { currentAccountScope } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { makeClientRequestId } from '../../base/requestIds';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { surroundings } from '../../base/surroundings';
import { wait } from '../../base/wait';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import type { BuildRequests } from '../../tasks/generation-v2/chooseRequests';
import { readPendingImageRequests } from '../../tasks/generation-v2/imageJournal';
import { isUnsent, type PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import type { TaskLifecycleEvent } from '../../tasks/generation-v2/TaskLifecycleEvent';
import type { GenerationRunner } from '../../tasks/generation-v2/useGenerationV2Workflow';
import { type GenerationTask, isUnsaved } from '../../tasks/records/GenerationTask';
import { storedTask, TASK_STORE_CHANGE_EVENT } from '../../tasks/records/generationTaskStore';
import { asRecorded } from '../../tasks/records/recordMessage';
import { isAt, REPEATING, stageOf } from '../../tasks/records/requestStage';
import { picturesOf } from '../../tasks/saving/taskPictures';
import { type Message, noMessage } from '../../ui/Tone';
import {
  BUYER_ROWS_ORDERED,
  type BuyerShowBatchOptions,
  type BuyerShowRow,
  buyerShowRowKey,
  buyerShowRunRefusal,
  isRowEditable,
  planBuyerShowRows,
  type RowStep,
} from './BuyerShowRow';
import { buildBuyerShowTask, defaultBuyerShowOptions } from './buyerShowTask';
import { type UploadApi, uploadBuyerShowPhotos } from './uploadBuyerShowPhotos';

interface BatchState {
  readonly rows: readonly BuyerShowRow[];
  readonly options: BuyerShowBatchOptions;
  readonly run: 'idle' | 'running' | 'stopped';
  readonly notice: Message;
}

/** What a run works with. */
export interface BatchContext {
  apiClient: UploadApi;
  session: Pick<AccountSession, 'actor_user_name'>;
  runner: Pick<
    GenerationRunner,
    'beginQuote' | 'recoverPending' | 'cancelPending' | 'capability' | 'pending'
  >;
}

const EVENT_STEPS: Record<TaskLifecycleEvent['state'], RowStep> = {
  unknown: 'blocked',
  quote_changed: 'blocked',
  query_paused: 'blocked',
  storage_blocked: 'blocked',
  terminal_failed: 'failed',
  rejected: 'failed',
  awaiting_confirmation: 'submitting',
  result_ready: 'saving',
  accepted: 'generating',
};

/** Of a request that the service has accepted. */
const OPEN_STEPS: readonly RowStep[] = ['generating', 'saving', 'blocked'];

const CHECK_INTERVAL_MS = 250;
const CANCELLED = '已取消未提交请求';
const WORKFLOW = { page: 'buyer_show_batch', workspace: 'buyer_show' } as const;

/** The rows of the buyer-show batch page and their runs. Rows live in memory; their requests in the runner's journal. */
export class BuyerShowBatch {
  private readonly store = createStore<BatchState>(() => ({
    rows: [],
    options: { ...defaultBuyerShowOptions, category: '', scene: '', outputDir: '' },
    run: 'idle',
    notice: noMessage,
  }));
  private readonly businessMode: BusinessMode;
  private readonly isCurrent = makeScopeGuard();

  constructor(businessMode: BusinessMode) {
    this.businessMode = businessMode;
  }

  getState = this.store.getState;
  subscribe = this.store.subscribe;

  tell(text: string, tone: Message['tone']): void {
    this.store.setState({ notice: { text, tone } });
  }

  private tellOrder(text: string, tone: Message['tone']): void {
    this.store.setState({ notice: { text, tone, isAnnounced: true } });
  }

  changeOptions(changes: Partial<BuyerShowBatchOptions>): void {
    this.edit(({ options }) => ({ options: { ...options, ...changes } }));
  }

  addRows(files: readonly File[]): void {
    const { category, scene } = this.getState().options;
    const added = files.map(
      (productFile): BuyerShowRow => ({
        id: makeClientRequestId('buyer-row'),
        productFile,
        productName: fileBaseName(productFile.name),
        category: category.trim(),
        scene: scene.trim(),
        step: 'waiting',
        message: '',
        images: [],
      }),
    );
    this.edit(({ rows }) => ({ rows: [...rows, ...added] }));
  }

  editRow(id: string, changes: Partial<BuyerShowRow>): void {
    this.edit(({ rows }) => ({
      rows: rows.map((row) => (row.id === id && isRowEditable(row) ? { ...row, ...changes } : row)),
    }));
  }

  removeRow(id: string): void {
    this.edit(({ rows }) => ({ rows: rows.filter((row) => row.id !== id) }));
  }

  clear(): void {
    this.edit(() => ({ rows: [], notice: noMessage }));
  }

  fillBlankCategories(): void {
    const category = this.getState().options.category.trim();
    if (!category) {
      this.tell('请先填写批量商品类型', 'warning');
      return;
    }
    const fill = (row: BuyerShowRow) =>
      isRowEditable(row) ? { ...row, category: row.category.trim() || category } : row;
    this.edit(({ rows }) => ({ rows: rows.map(fill), notice: noMessage }));
  }

  onEvent = ({ state, task, message }: TaskLifecycleEvent): void => {
    let step = EVENT_STEPS[state];
    // A result that was saved from the task's card comes without another preview.
    if (state === 'result_ready' && isAt(task, 'saved')) step = 'done';
    // It is still looked up, but can be ordered again.
    if (isAt(task, 'missing')) step = 'failed';
    const reason = message && message !== task.message ? undefined : task.reason;
    this.changeRowsOf([task.id], { step, message: message || task.message || '正在处理原任务', reason });
  };

  onPreview = (task: GenerationTask, images: string[]): void => {
    const isFailedRow = this.getState().rows.some(
      (row) => row.requestId === task.id && row.step === 'failed',
    );
    if (isFailedRow) return;
    const step = isUnsaved(task) ? 'blocked' : isAt(task, 'saved') ? 'done' : 'saving';
    const message = task.message || (step === 'blocked' ? '原结果需要重新保存' : '正在切图并保存');
    this.changeRowsOf([task.id], {
      step,
      message,
      reason: task.reason,
      ...(images.length === 4 && { images }),
    });
  };

  /** A request can also end in the history or on its card, of which the runner says nothing. */
  followTasks = (): (() => void) => {
    const { events } = surroundings;
    events.addEventListener(TASK_STORE_CHANGE_EVENT, this.readEnds);
    return () => events.removeEventListener(TASK_STORE_CHANGE_EVENT, this.readEnds);
  };

  private readEnds = (): void => {
    for (const { requestId, step } of this.getState().rows) {
      const task = requestId && OPEN_STEPS.includes(step) ? storedTask(requestId) : undefined;
      if (task && isAt(task, 'saved')) this.onPreview(task, picturesOf(task));
      else if (task && isAt(task, 'failed'))
        this.changeRowsOf([task.id], {
          step: 'failed',
          message: task.message || '生成失败',
          reason: task.reason,
        });
    }
  };

  /**
   * Sends the waiting or the failed rows. While the journal holds unsent requests of an earlier run, a start sends
   * those instead, and a retry does nothing.
   */
  async start(context: BatchContext, kind: 'waiting' | 'failed'): Promise<void> {
    const { rows, options, run } = this.getState();
    if (run !== 'idle') return;
    try {
      const unsent = this.journal().filter(isUnsent);
      if (unsent.length > 0 && kind === 'failed') return;
      const chosen = rows.filter(({ step }) => step === kind);
      const refusal =
        unsent.length > 0 ? '' : buyerShowRunRefusal(chosen, kind, options, context.runner.capability);
      if (refusal) return this.tell(refusal, 'warning');
      this.store.setState({ run: 'running' });
      this.tellOrder('正在处理，每行单独保存四张买家秀', 'working');
      await withMinimumDuration(this.run(context, kind, unsent));
    } catch (error) {
      this.store.setState({ notice: failureMessage(error) });
    } finally {
      this.store.setState({ run: 'idle' });
    }
  }

  /** Nothing more is sent; accepted requests are followed and saved. */
  async stop({ runner }: BatchContext): Promise<void> {
    if (this.getState().run !== 'running') return;
    this.store.setState({ run: 'stopped' });
    this.tell('已停止后续提交，已受理任务会继续处理', 'neutral');
    const ids = this.unsentIds();
    await runner.cancelPending();
    // The run has released its rows already when only its button is still held.
    if (this.isCurrent()) this.releaseRows(ids, CANCELLED);
  }

  async cancelUnsent({ runner }: BatchContext): Promise<void> {
    const ids = this.unsentIds();
    this.store.setState({ notice: noMessage });
    await runner.cancelPending(ids);
    if (this.isCurrent()) this.releaseRows(ids, CANCELLED);
  }

  private unsentIds(): string[] {
    return this.journal()
      .filter(isUnsent)
      .map(({ id }) => id);
  }

  private async run(
    context: BatchContext,
    kind: 'waiting' | 'failed',
    unsent: PendingImageRequest[],
  ): Promise<void> {
    let ids = unsent.map(({ id }) => id);
    // A continued request whose price had changed is as unsent as the others.
    this.changeRowsOf(ids, { step: 'submitting' });
    if (unsent.length > 0) await context.runner.recoverPending(ids);
    else {
      const { rows, options } = this.getState();
      const journal = this.journal();
      const { asked, ofKey, earlier } = planBuyerShowRows(kind, rows, options, this.businessMode, journal);
      // Otherwise they would go on waiting, and the next start would pay for them again.
      for (const { row, task } of earlier) {
        const isRunning = REPEATING[stageOf(task)] === 'wait';
        const images = picturesOf(task);
        this.changeRows(({ id }) => id === row.id, {
          requestId: task.id,
          step: isAt(task, 'saved') ? 'done' : isRunning ? 'generating' : 'blocked',
          message: '相同的商品已提交过，本次未重复提交',
          images: images.length === 4 ? images : [],
        });
      }
      if (asked.length === 0) return this.tell(BUYER_ROWS_ORDERED, 'neutral');
      const build: BuildRequests = async (wanted) => {
        const first = wanted.flatMap((key) => ofKey(key)[0] ?? []);
        const tasks = await this.prepare(context, first);
        for (const { id: requestId, details } of tasks) {
          const equal = ofKey(details?.pictureKey ?? '').map(({ id }) => id);
          const changes = { requestId, step: 'submitting', message: '提交中' } as const;
          this.changeRows(({ id }) => equal.includes(id), changes);
        }
        ids = tasks.map(({ id }) => id);
        return tasks;
      };
      await context.runner.beginQuote(build, { asked });
    }
    if (!this.isCurrent()) return;
    const released = this.releaseRows(ids, '本批尚未提交，请处理提示后重试');
    this.changeRowsOf(this.unsentIds(), { step: 'blocked', message: '可以继续生成或取消' });
    const sent = ids.filter((id) => !released.includes(id));
    const hasEnded = await this.waitForTasks(sent);
    const isMade = this.getState().rows.some(
      ({ requestId = '', step }) => sent.includes(requestId) && step !== 'failed',
    );
    if (hasEnded && isMade && released.length === 0) {
      this.tellOrder('本批已处理完成；失败行可单独重试', 'success');
    } else if (this.getState().run === 'stopped') {
      this.tell('已停止后续任务，未提交的行可继续生成', 'neutral');
    } else {
      // The page counts what is still under way. When nothing is made, the runner's message says why.
      this.store.setState({ notice: noMessage });
    }
  }

  /** Its batch's folder within the one that the form shows. */
  folderOf({ outputDir = '' }: GenerationTask): string {
    return joinPath(this.getState().options.outputDir.trim(), outputDir.split(/[\\/]/).at(-1) ?? '');
  }

  private async prepare(context: BatchContext, rows: BuyerShowRow[]): Promise<PendingImageRequest[]> {
    const { businessMode } = this;
    const { options } = this.getState();
    const batchId = makeClientRequestId(`${businessMode}-buyer-batch`);
    const stamp = isoNow().replace(/\D/g, '').slice(0, 14);
    const batchFolder = `buyer_show_batch_${stamp}_${batchId.slice(-8)}`;
    const assertWanted = () => {
      if (!this.isCurrent() || this.getState().run !== 'running') throw new UserRefusal('原操作已停止');
    };

    const prepareRow = async (row: BuyerShowRow, index: number): Promise<PendingImageRequest[]> => {
      const isRow = ({ id }: BuyerShowRow) => id === row.id;
      this.changeRows(isRow, {
        step: 'uploading',
        message: '正在上传素材',
        images: [],
        requestId: undefined,
      });
      try {
        const incomplete = '素材上传未完成，此行尚未提交';
        const urls = await uploadBuyerShowPhotos(context.apiClient, row, { assertWanted, incomplete });
        const name = safeFolderName(row.productName.trim() || fileBaseName(row.productFile.name), '商品');
        const task = buildBuyerShowTask({
          ...options,
          ...urls,
          id: makeClientRequestId(`${businessMode}-buyer-row`),
          batchId,
          rowId: row.id,
          page: 'buyer_show_batch',
          businessMode,
          session: context.session,
          outputDir: joinPath(options.outputDir.trim(), batchFolder),
          subDir: `${twoDigits(index + 1)}_${name}`,
          productName: row.productName,
          category: row.category,
          scene: row.scene.trim() || options.scene,
        });
        const pictureKey = buyerShowRowKey(row, options, businessMode);
        return [{ ...task, details: { ...task.details, pictureKey } }];
      } catch (error) {
        assertWanted();
        this.changeRows(isRow, { step: 'failed', ...asRecorded(failureMessage(error)) });
        return [];
      }
    };

    const prepared = await runWithConcurrency(rows, prepareRow, { assertCurrent: assertWanted }).catch(
      (error) => {
        this.changeRows(({ step }) => step === 'uploading', { step: 'waiting', message: '尚未提交' });
        throw error;
      },
    );
    const tasks = prepared.flat();
    if (tasks.length === 0) throw new UserRefusal('素材准备未完成，请检查失败行后重试');
    return tasks;
  }

  /** True when all have ended and left the journal; false as soon as one of them needs more than waiting. */
  private async waitForTasks(ids: readonly string[]): Promise<boolean> {
    while (this.isCurrent()) {
      const open = this.journal().filter(({ id }) => ids.includes(id));
      if (open.length === 0) return true;
      const isBlocked = ({ requestId = '', step }: BuyerShowRow) =>
        step === 'blocked' && ids.includes(requestId);
      const isStuck = (task: GenerationTask) => isUnsent(task) || isUnsaved(task) || !task.taskId;
      if (open.some(isStuck) || this.getState().rows.some(isBlocked)) return false;
      await wait(CHECK_INTERVAL_MS);
    }
    return false;
  }

  /** Rows whose requests left the journal unsent can be started again. Returns the ids of those requests. */
  private releaseRows(ids: readonly string[], message: string): string[] {
    const open = new Set(this.journal().map(({ id }) => id));
    const released = this.getState().rows.flatMap(({ requestId = '', step }) =>
      (step === 'submitting' || step === 'blocked') && ids.includes(requestId) && !open.has(requestId)
        ? [requestId]
        : [],
    );
    this.changeRowsOf(released, { step: 'waiting', message, requestId: undefined });
    return released;
  }

  private journal(): PendingImageRequest[] {
    return readPendingImageRequests(this.businessMode, currentAccountScope(), WORKFLOW);
  }

  /** What the last press lacked may be there now. */
  private edit(change: (state: BatchState) => Partial<BatchState>): void {
    const { run, notice } = this.getState();
    if (run !== 'idle') return;
    if (notice.tone === 'warning') this.store.setState({ notice: noMessage });
    this.store.setState(change);
  }

  /** By request, so that news of a row's earlier request never changes it. */
  private changeRowsOf(ids: readonly string[], changes: Partial<BuyerShowRow>): void {
    this.changeRows(({ requestId = '' }) => ids.includes(requestId), changes);
  }

  private changeRows(isChosen: (row: BuyerShowRow) => boolean, changes: Partial<BuyerShowRow>): void {
    this.store.setState(({ rows }) => ({
      rows: rows.map((row) => (isChosen(row) ? { ...row, reason: undefined, ...changes } : row)),
    }));
  }
}
