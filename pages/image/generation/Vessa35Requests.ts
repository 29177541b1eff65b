import { errorText, UserRefusal } from '../../../contracts/errors/customerMessage';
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
import type { ImageRequestContext, ImageRequestTexts } from '../../tasks/generation-v2/ImageRequestContext';
import { ImageRequestFollower, type StepOutcome } from '../../tasks/generation-v2/ImageRequestFollower';
import { ImageRequestList } from '../../tasks/generation-v2/ImageRequestList';
import { DEFAULT_IMAGE_WORKFLOW } from '../../tasks/generation-v2/imageWorkflows';
import {
  asWaiting,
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
import { publicTaskFailureMessage } from '../../tasks/records/taskDisplay';
import type { ImageOrder } from './imageOrder';
import { pollProgress } from './pollProgress';
import { vessa35Marks, vessa35Request } from './vessa35Request';

interface Listener {
  onCapability(capability: RunnerCapability): void;
  /** The requests whose outcome is open. */
  onPending(requests: readonly PendingImageRequest[]): void;
  /** Something is wrong with all of them; how each one stands is on its card. */
  onProblem(message: string): void;
}

const TRY_AGAIN_MS = 5_000;

const texts: ImageRequestTexts = {
  quoted: '已收到服务端报价，正在提交生成',
  totalInvalid: '生成金额不完整，无法确认总价，本次未提交',
  alreadyAccepted: '请求已经受理或记录缺失，结果会自动更新',
  sending: '提交中，正在确认任务状态',
  quoteChanged: '服务端价格已更新，本项未提交',
  unverified: '任务状态异常，请联系支持',
  rejected: '生成请求未受理',
  failed: publicTaskFailureMessage,
};

/**
 * The image page's requests to Vessa 3.5. One press is one request for all its pictures, priced and sent at once.
 * From the moment in which it may have left it is only followed, also after a restart, until its pictures are files.
 * A stored request that a restart kept from leaving waits to be continued or cancelled.
 */
export class Vessa35Requests {
  private readonly api: ApiClient;
  private readonly listener: Listener;
  private readonly list: ImageRequestList;
  private readonly desk: ImageRequestContext;
  private readonly capabilities: CapabilityWatch;
  private readonly coordinator: ImageRequestCoordinator;
  private readonly follower = new ImageRequestFollower((id) => this.takeStep(id));
  /** How often each running request has been polled. */
  private readonly polls = new Map<string, number>();
  private isOpen = false;
  private formRevision = 0;

  constructor(api: ApiClient, businessMode: BusinessMode, listener: Listener) {
    const place = { businessMode, workflow: DEFAULT_IMAGE_WORKFLOW, scope: currentAccountScope() };
    this.api = api;
    this.listener = listener;
    this.list = new ImageRequestList({ ...place, isOpen: () => this.isOpen });
    this.desk = { api, list: this.list, report: this.report, texts };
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
    this.attempt(() => this.resumeLeftBehind());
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

  /** Prices and sends an order. Its record is new, or that of a stored request which was never accepted. */
  async send(order: ImageOrder, task: GenerationTask): Promise<void> {
    const { formRevision: revision } = this;
    const stored = this.list.find(task.id);
    if (!stored) upsertGenerationTask({ ...task, ...vessa35Marks(task) });
    try {
      if (!(await this.capabilities.check())) throw new UserRefusal('服务端能力暂不可用，本次未提交');
      const request = stored ?? (await vessa35Request(this.api, order, task));
      const { reviewKey } = await this.coordinator.quote([request], revision);
      const confirm = () => this.coordinator.confirm(reviewKey);
      const [event] = await this.follower.whileSending([task.id], confirm);
      if (event?.state === 'awaiting_confirmation') throw new UserRefusal(event.message);
    } catch (error) {
      const isWanted = revision === this.formRevision;
      const reason = isWanted
        ? errorText(error) || '图片请求暂不可用，本次未提交'
        : '参数已变化，本次未提交生成，没有扣点';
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

  /** An earlier run ended before these were sent. Those in the journal can be continued; the others have no body. */
  private resumeLeftBehind(): void {
    const wasPrepared = (task: GenerationTask) =>
      task.generationRoute === 'v2' &&
      isUnsent(task) &&
      !task.details?.replaySourceTaskId &&
      !isTaskDone(task.status) &&
      !isTaskFailed(task.status) &&
      !this.list.find(task.id);
    const { status = '', message = '' } = neverSentTexts;
    for (const task of pageTasks('multi_image', this.list.businessMode).filter(wasPrepared)) {
      this.giveUp(task, status, message);
    }
    for (const { id } of this.list.read().filter(isUnsent)) this.showWaiting(id);
  }

  /** Retries while storage is full, unless the request has moved on. */
  private showWaiting(id: string): void {
    this.attempt(() => {
      const entry = this.list.find(id);
      if (!entry || !isUnsent(entry) || mirrorPendingRecord(asWaiting(entry))) return;
      surroundings.after(TRY_AGAIN_MS, () => this.showWaiting(id));
    });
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
      const polls = this.polls.get(task.id) ?? 0;
      this.polls.set(task.id, polls + 1);
      patchGenerationTask(task.id, { progress: pollProgress(polls) });
    } else if (state === 'awaiting_confirmation' && !message) {
      patchGenerationTask(task.id, { progress: task.status === '准备提交' ? 40 : 30 });
    } else if (state === 'unknown') {
      // It may never have arrived: nobody should wait for it as for one that is being sent.
      mirrorPendingRecord({ ...task, status: '等待恢复', progress: 40, message: message ?? task.message });
    } else if (message && message !== task.message) mirrorPendingRecord({ ...task, message });
    const hasEnded = state === 'result_ready' || state === 'terminal_failed';
    if (hasEnded) this.polls.delete(task.id);
    if (hasEnded && task.status !== SAVE_FAILED) announceQuotaChange();
    this.listener.onPending(this.list.read());
    return { task, state, message };
  };
}
