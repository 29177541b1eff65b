import { UserRefusal } from '../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../contracts/values/businessMode';
import {
  imageModelRatioOptions,
  imageModelResolutionOptions,
  isOrdinaryImageModel,
  validateOrdinaryModelSelection,
} from '../../contracts/values/imageModels';
import type { ApiClient } from '../api/ApiClient';
import { currentAccountScope } from '../base/accountScope';
import { GenerationV2Workflow } from '../tasks/generation-v2/GenerationV2Workflow';
import { readPendingImageRequests } from '../tasks/generation-v2/imageJournal';
import { isUnsent, type PendingImageRequest } from '../tasks/generation-v2/PendingImageRequest';
import type { RunnerCapability } from '../tasks/generation-v2/RunnerCapability';
import {
  isUnsentLegacyTask,
  type LegacyRunnerPage,
  loadLegacyPending,
} from '../tasks/pose-receipts/legacyJournal';
import type { GenerationTask } from '../tasks/records/GenerationTask';
import { whileOrdered } from '../tasks/records/orderedPictures';
import { withRound } from '../tasks/records/pictureState';
import { isAt } from '../tasks/records/requestStage';
import type { BatchOrder } from './batchPictures';
import { fitSettingsToCapability } from './fitSettingsToCapability';
import { UNSUPPORTED_OUTFIT_MODEL } from './outfit/buildOutfitTaskDraft';
import { LegacyGenerationRunner } from './runner/LegacyGenerationRunner';
import { legacyCapability } from './runner/legacyCapability';

type ModelSelection = { model: string; resolution: string; ratio: string };

/** Not those that never arrived, or that only support can settle: there is nothing to wait for. */
export const isGoingOn = (task: GenerationTask): boolean =>
  task.generationSubmissionState !== 'support_required' && !isAt(task, 'missing');

const isV2 = (model: string | undefined): boolean => model === 'image_gpt_2_5';

/** The two runners of the outfit or pose-generation page. Each follows and saves its own requests; a model's name chooses one. */
export class BatchRunners {
  readonly v2: GenerationV2Workflow;
  readonly legacy: LegacyGenerationRunner;
  /** Rises with every change of the draft; a batch prepared under an older one is refused. */
  readonly draftRevision = { current: 0 };
  private readonly businessMode: BusinessMode;
  private readonly workflow: { page: LegacyRunnerPage; workspace: string };

  constructor(apiClient: ApiClient, businessMode: BusinessMode, pageKey: LegacyRunnerPage) {
    this.workflow = { page: pageKey, workspace: 'poster' };
    const draftRevisionRef = this.draftRevision;
    const page = () => ({ draftRevisionRef, allTaskPreviews: true });
    this.businessMode = businessMode;
    this.v2 = new GenerationV2Workflow({ apiClient, businessMode, pendingWorkflow: this.workflow, page });
    this.legacy = new LegacyGenerationRunner({
      apiClient,
      businessMode,
      page: this.workflow.page,
      draftRevisionRef,
    });
  }

  get isBusy(): boolean {
    return this.v2.getState().busy || this.legacy.getState().busy;
  }

  start(): void {
    this.v2.start();
    this.legacy.start();
  }

  stop(): void {
    this.v2.stop();
    this.legacy.stop();
  }

  invalidateQuotes(): void {
    this.v2.invalidateQuote();
    this.legacy.invalidateQuote();
  }

  /** Stops continued requests too, which no change of the draft does. */
  stopOrders(): void {
    this.v2.stopOrder();
    this.legacy.invalidateQuote();
  }

  /** The requests whose outcome is open. */
  open(): GenerationTask[] {
    return [...this.legacy.getState().pending, ...this.v2.getState().pending];
  }

  /** The stored requests that have not left, queued ones included. */
  unsent(): GenerationTask[] {
    return [
      ...this.legacy.getState().pending.filter(isUnsentLegacyTask),
      ...this.v2.getState().pending.filter(isUnsent),
    ];
  }

  /** Cancels those of the requests that have not left. */
  async cancelUnsent(ids: readonly string[]): Promise<void> {
    const unsent = this.unsent().filter(({ id }) => ids.includes(id));
    await this.byRunner(unsent, (runner, own) => runner.cancelPending(own));
  }

  /** Cancels the unsent requests for pictures that another order replaces. */
  cancelReplaced = async (pictureKeys: readonly string[]): Promise<void> => {
    await Promise.all([this.legacy, this.v2].map((runner) => runner.cancelReplaced(pictureKeys)));
  };

  /** Sends stored requests as they are. The v2 runner quotes them again first. */
  async continueUnsent(tasks: readonly GenerationTask[]): Promise<void> {
    if (!legacyCapability('').available) throw new UserRefusal('请先登录原账号，再继续未提交的请求');
    await this.byRunner(tasks, (runner, ids) =>
      runner === this.legacy ? this.legacy.continueUnsubmitted(ids) : runner.recoverPending(ids),
    );
  }

  /** Asks about sent requests now. It leaves out unsent ones, which the v2 runner would send. */
  async recoverSent(isChosen: (task: GenerationTask) => boolean): Promise<void> {
    const unsent = this.unsent();
    const sent = this.open().filter((task) => !unsent.includes(task) && isChosen(task));
    await this.byRunner(sent, (runner, ids) => runner.recoverPending(ids));
  }

  runnerOf(model: string | undefined): GenerationV2Workflow | LegacyGenerationRunner {
    return isV2(model) ? this.v2 : this.legacy;
  }

  capabilityOf(model: string): RunnerCapability {
    return isV2(model) ? this.v2.getState().capability : legacyCapability(model);
  }

  /** Another model or resolution keeps what it offers of the earlier choice. */
  changedSettings<Settings extends ModelSelection>(settings: Settings, changes: Partial<Settings>): Settings {
    let next = { ...settings, ...changes };
    const { model } = next;
    if (!isOrdinaryImageModel(model)) throw new UserRefusal(UNSUPPORTED_OUTFIT_MODEL);
    if (changes.model || changes.resolution) {
      const { available, resolutionOptions } = this.capabilityOf(model);
      const catalogue = imageModelResolutionOptions(model).map(({ value }) => ({
        value: value as (typeof resolutionOptions)[number]['value'],
        disabled: false,
        ratioOptions: imageModelRatioOptions(model, value),
      }));
      next = fitSettingsToCapability(next, available ? resolutionOptions : catalogue);
    }
    validateOrdinaryModelSelection(model, next.resolution, next.ratio);
    return next;
  }

  assertCanSubmit({ model, resolution, ratio }: ModelSelection): void {
    const { available, message, resolutionOptions } = this.capabilityOf(model);
    if (!available) throw new UserRefusal(message);
    const tier = resolutionOptions.find(({ value, disabled }) => value === resolution && !disabled);
    if (!tier?.ratioOptions.some(({ value }) => value === ratio))
      throw new UserRefusal('请选择当前服务支持的清晰度和比例');
    // An unreadable journal may hold charged requests, so it blocks both routes.
    readPendingImageRequests(this.businessMode, currentAccountScope(), this.workflow);
    loadLegacyPending(this.businessMode, currentAccountScope(), this.workflow.page);
  }

  /** `build` makes a request for each picture of the order. Resolves when the batch has been sent or refused. */
  async submit(
    model: string,
    batchId: string,
    build: () => Promise<PendingImageRequest[]>,
    order: BatchOrder,
  ): Promise<void> {
    const { page } = this.workflow;
    const keys = order.pictures.map(({ key }) => key);
    const buildNamed = async () => {
      const tasks = await build();
      const history = order.history();
      return tasks.map((task, place) =>
        withRound({ ...task, details: { ...task.details, pictureKey: keys[place] ?? '' } }, history),
      );
    };
    const send = async () => {
      if (isV2(model)) await this.v2.sendBatch(batchId, buildNamed, order);
      else await this.legacy.submitTasks(buildNamed, order);
    };
    // A full task list lacks those of poses.
    await whileOrdered([page, this.businessMode], keys, send, order.history());
  }

  /** Saves the task's result to its `outputDir`. */
  async save(task: GenerationTask): Promise<void> {
    const isOwn = task.page === this.workflow.page && task.businessMode === this.businessMode;
    if (!isOwn || task.storageAccountScope !== currentAccountScope().accountScope) {
      throw new UserRefusal(
        this.workflow.page === 'outfit_batch'
          ? '任务不属于当前换装工作区'
          : '任务不属于当前姿势参考生图工作区',
      );
    }
    // Regenerated pictures are in neither journal; the v2 runner saves any finished task under a claim.
    if (isV2(task.selectedClientModel) || task.details?.replaySourceTaskId) return this.v2.saveTask(task);
    this.legacy.selectTask(task);
    await this.legacy.saveSelected();
  }

  private async byRunner(
    tasks: readonly GenerationTask[],
    action: (runner: GenerationV2Workflow | LegacyGenerationRunner, ids: string[]) => Promise<unknown>,
  ): Promise<void> {
    for (const runner of [this.legacy, this.v2]) {
      const own = tasks.filter(({ selectedClientModel }) => this.runnerOf(selectedClientModel) === runner);
      if (own.length > 0)
        await action(
          runner,
          own.map(({ id }) => id),
        );
    }
  }
}
