import { customerMessage, errorText, UserRefusal } from '../../../contracts/errors/customerMessage';
import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { ApiClient } from '../../api/ApiClient';
import { announceQuotaChange } from '../../api/quotaChange';
import { currentAccountScope } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { advanceImageRequest } from '../../tasks/generation-v2/advanceImageRequest';
import { CapabilityWatch } from '../../tasks/generation-v2/CapabilityWatch';
import {
  createImageRequestCoordinator,
  type ImageRequestCoordinator,
} from '../../tasks/generation-v2/createImageRequestCoordinator';
import type { ImageRequestContext } from '../../tasks/generation-v2/ImageRequestContext';
import { ImageRequestFollower, type StepOutcome } from '../../tasks/generation-v2/ImageRequestFollower';
import { ImageRequestList } from '../../tasks/generation-v2/ImageRequestList';
import { DEFAULT_IMAGE_WORKFLOW } from '../../tasks/generation-v2/imageWorkflows';
import {
  isUnsent,
  type PendingImageRequest,
  SAVE_FAILED,
} from '../../tasks/generation-v2/PendingImageRequest';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import { neverSentTexts } from '../../tasks/legacy/needsLegacyRecovery';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  mirrorPendingRecord,
  pageTasks,
  patchGenerationTask,
  upsertGenerationTask,
} from '../../tasks/records/generationTaskStore';
import { progressSince } from '../../tasks/records/simulatedProgress';
import type { ImageOrder } from './imageOrder';
import { vessa35Marks, vessa35Request } from './vessa35Request';

interface Listener {
  onCapability(capability: RunnerCapability): void;
  /** The requests whose outcome is open. */
  onPending(requests: readonly PendingImageRequest[]): void;
  /** Something is wrong with all of them; how each one stands is on its card. */
  onProblem(message: string): void;
}

const TRY_AGAIN_MS = 5_000;

/**
 * The image page's requests to Vessa 3.5. One press is one request for all its pictures, priced and sent at once.
 * From the moment in which it may have left it is only followed, also after a restart, until its pictures are files.
 * What never left is given up: nothing was charged, and the form can simply be sent again.
 */
export class Vessa35Requests {
  private readonly api: ApiClient;
  private readonly listener: Listener;
  private readonly list: ImageRequestList;
  private readonly desk: ImageRequestContext;
  private readonly capabilities: CapabilityWatch;
  private readonly coordinator: ImageRequestCoordinator;
  private readonly follower = new ImageRequestFollower((id) => this.takeStep(id));
  private isOpen = false;
  private formRevision = 0;

  constructor(api: ApiClient, businessMode: BusinessMode, listener: Listener) {
    const place = { businessMode, workflow: DEFAULT_IMAGE_WORKFLOW, scope: currentAccountScope() };
    this.api = api;
    this.listener = listener;
    this.list = new ImageRequestList({ ...place, isOpen: () => this.isOpen });
    this.desk = { api, list: this.list, report: this.report };
    this.capabilities = new CapabilityWatch(api, 'multi_image', listener.onCapability);
    this.coordinator = createImageRequestCoordinator({
      ...this.desk,
      readCapabilities: this.capabilities.read,
      isDraftCurrent: (revision) => revision === this.formRevision,
    });
  }

  start(): void {
    this.isOpen = true;
    this.follower.resume();
    this.attempt(() => this.endLeftBehind());
    this.takeUp();
    this.capabilities.start();
  }

  stop(): void {
    this.isOpen = false;
    this.follower.stop();
    this.capabilities.stop();
  }

  /** What is being prepared for the form as it was is not sent any more. */
  formChanged(): void {
    this.formRevision += 1;
  }

  /** Prices and sends an order. Its record is new, or that of a request which the service refused at its old price. */
  async send(order: ImageOrder, task: GenerationTask): Promise<void> {
    const { formRevision: revision } = this;
    const refused = this.list.find(task.id);
    if (!refused) upsertGenerationTask({ ...task, ...vessa35Marks(task) });
    try {
      if (!(await this.capabilities.check())) throw new UserRefusal('服务端能力暂不可用，本次未提交');
      const request = refused ?? (await vessa35Request(this.api, order, task));
      const { reviewKey } = await this.coordinator.quote([request], revision);
      const confirm = () => this.coordinator.confirm(reviewKey);
      const [event] = await this.follower.whileSending([task.id], confirm);
      if (event?.state === 'awaiting_confirmation') throw new UserRefusal(event.message);
    } catch (error) {
      const isWanted = revision === this.formRevision;
      const reason = isWanted ? customerMessage(error) : '参数已变化，本次未提交生成，没有扣点';
      this.giveUp(task, isWanted ? '生成准备失败' : '已取消生成', reason);
    }
    this.takeUp();
  }

  /** Asks at once what became of a request that may have been sent. */
  askNow(id: string): void {
    void this.follower.followAnew([id]);
  }

  /** The user gives up what was never sent. */
  cancelUnsent(): void {
    this.formChanged();
    this.attempt(() =>
      this.list.drop(this.list.read().filter(isUnsent), '已取消生成', '已取消尚未提交的请求，没有提交生成'),
    );
    this.takeUp();
  }

  /** False when it failed, and may help later. */
  private attempt(step: () => void): boolean {
    if (!this.list.isCurrent) return true;
    try {
      step();
      return true;
    } catch (error) {
      this.listener.onProblem(errorText(error));
      return false;
    }
  }

  /** While storage is full, the card can't be told, and would say for ever that work goes on. */
  private giveUp(task: GenerationTask, status: string, message: string): void {
    const isDone = this.attempt(() => {
      const entry = this.list.find(task.id) ?? task;
      // Whatever went wrong after it had left, it is followed.
      if (isUnsent(entry)) this.list.drop([{ ...entry, progress: 100 }], status, message);
    });
    if (!isDone) surroundings.after(TRY_AGAIN_MS, () => this.giveUp(task, status, message));
  }

  /** An earlier run of the client ended before these were sent, and the form that they were made for has gone. */
  private endLeftBehind(): void {
    const wasPrepared = (task: GenerationTask) =>
      task.generationRoute === 'v2' &&
      isUnsent(task) &&
      !task.details?.replaySourceTaskId &&
      !isTaskDone(task.status) &&
      !isTaskFailed(task.status);
    const cards = pageTasks('multi_image', this.list.businessMode).filter(wasPrepared);
    const { status = '', message = '' } = neverSentTexts;
    for (const task of [...this.list.read().filter(isUnsent), ...cards]) this.giveUp(task, status, message);
  }

  /** Follows every request that has left. */
  private takeUp(): void {
    this.attempt(() => {
      const pending = this.list.read();
      this.listener.onPending(pending);
      void this.follower.follow(pending.filter((entry) => !isUnsent(entry)).map(({ id }) => id));
    });
  }

  private async takeStep(id: string): Promise<StepOutcome> {
    const claim = (taskId: string) => this.follower.claim(id, taskId);
    // Cards follow the store, which has all of it.
    const step = advanceImageRequest(this.desk, id, { claim, show() {} });
    const outcome = await step.catch((error): StepOutcome => {
      if (this.list.isCurrent) this.listener.onProblem(errorText(error));
      return 'failed';
    });
    this.attempt(() => this.listener.onPending(this.list.read()));
    // Another sign-in looks after its own requests.
    return this.list.isCurrent ? outcome : 'ended';
  }

  /** Everybody hears of a change here: the request's card, the balance, and the page. */
  private report: ImageRequestContext['report'] = (state, task, message) => {
    this.list.assertCurrent();
    // In the same moment in which the task's id is noted: from then on others could take it up.
    if (task.taskId) this.follower.claim(task.id, task.taskId);
    if (state === 'accepted') {
      patchGenerationTask(task.id, { progress: progressSince(task.createdAt) });
    } else if (state === 'unknown') {
      // It may never have arrived: nobody should wait for it as for one that is being sent.
      mirrorPendingRecord({ ...task, status: '等待恢复', message: message ?? task.message });
    } else if (message && message !== task.message) mirrorPendingRecord({ ...task, message });
    const hasEnded = state === 'result_ready' || state === 'terminal_failed';
    if (hasEnded && task.status !== SAVE_FAILED) announceQuotaChange();
    this.listener.onPending(this.list.read());
    return { task, state, message };
  };
}
