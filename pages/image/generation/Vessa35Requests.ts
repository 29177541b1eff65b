import { errorText } from '../../../contracts/errors/customerMessage';
import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { ApiClient } from '../../api/ApiClient';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { surroundings } from '../../base/surroundings';
import { GenerationV2Workflow } from '../../tasks/generation-v2/GenerationV2Workflow';
import type { ImageRequestTexts } from '../../tasks/generation-v2/ImageRequestContext';
import { isUnsent } from '../../tasks/generation-v2/PendingImageRequest';
import type { TaskLifecycleEvent } from '../../tasks/generation-v2/TaskLifecycleEvent';
import { neverSentTexts } from '../../tasks/legacy/needsLegacyRecovery';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  mirrorPendingRecord,
  pageTasks,
  patchGenerationTask,
  storedTask,
  upsertGenerationTask,
} from '../../tasks/records/generationTaskStore';
import type { TaskTexts } from '../../tasks/records/TaskUnderway';
import { publicTaskFailureMessage } from '../../tasks/records/taskDisplay';
import type { Message } from '../../ui/Tone';
import type { ImageOrder } from './imageOrder';
import { pollProgress } from './pollProgress';
import { vessa35Marks, vessa35Request } from './vessa35Request';

const RETRY_MS = 5_000;

const texts: ImageRequestTexts = {
  quoted: '已收到服务端报价，正在提交生成',
  totalInvalid: '生成金额不完整，无法确认总价，本次未提交',
  alreadyAccepted: '请求已经受理或记录缺失，结果会自动更新',
  sending: '提交中，正在确认任务状态',
  quoteChanged: '服务端价格已更新，本项未提交',
  unverified: '任务状态异常，请联系支持',
  rejected: '生成请求未受理',
  cancelled: '已取消尚未提交的请求，没有提交生成',
  failed: publicTaskFailureMessage,
};

/**
 * The image page's cards for Vessa 3.5. The shared workflow journals, sends, polls and saves. This page shows a card
 * from the click on, before its request is journalled, so it also ends the cards whose request never got that far.
 */
export class Vessa35Requests {
  readonly workflow: GenerationV2Workflow;
  private readonly api: ApiClient;
  private readonly businessMode: BusinessMode;
  /** How often each running request has been polled. */
  private readonly polls = new Map<string, number>();
  private preparingId = '';

  constructor(api: ApiClient, businessMode: BusinessMode, onError: (message: Message) => void) {
    const page = { draftRevisionRef: { current: 0 }, onEvent: this.showProgress, onError };
    this.api = api;
    this.businessMode = businessMode;
    this.workflow = new GenerationV2Workflow({
      apiClient: api,
      businessMode,
      pendingWorkflow: { page: 'multi_image', workspace: 'multi_image' },
      texts,
      page: () => page,
    });
  }

  start(): void {
    this.workflow.start();
    for (const task of pageTasks('multi_image', this.businessMode)) {
      const isOwn = task.generationRoute === 'v2' && !task.details?.replaySourceTaskId;
      if (isOwn && task.id !== this.preparingId) this.endUnjournalled(task, neverSentTexts);
    }
  }

  /** Prices and sends an order. Its record is new, or that of a journalled request which was never accepted. */
  async send(order: ImageOrder, task: GenerationTask): Promise<void> {
    const card = { ...task, ...vessa35Marks(task) };
    if (!this.workflow.isJournalled(task.id)) upsertGenerationTask(card);
    this.preparingId = task.id;
    const isCurrent = makeScopeGuard();
    const failure = await this.workflow.sendRequest(task.id, () => vessa35Request(this.api, order, task));
    this.preparingId = '';
    if (!failure) return;
    const ending: TaskTexts = failure.hasFormChanged
      ? { status: '已取消生成', message: '参数已变化，本次未提交生成，没有扣点' }
      : { status: '生成准备失败', message: errorText(failure.error) || '图片请求暂不可用，本次未提交' };
    this.endUnjournalled(card, ending);
    // The journal keeps the request, so the next click on the same form continues it.
    const isKept = this.workflow.getState().pending.some((entry) => entry.id === task.id && isUnsent(entry));
    // A later sign-in or page may have sent it meanwhile, and its card must not read as failed.
    const isStillUnsent = isCurrent() && isUnsent(storedTask(task.id) ?? card);
    if (isKept && isStillUnsent && !failure.hasFormChanged)
      patchGenerationTask(task.id, { ...ending, progress: 100 });
  }

  /** Retries while storage is full; otherwise the card would show a running task for ever. */
  private endUnjournalled(task: GenerationTask, ending: TaskTexts): void {
    const card = storedTask(task.id) ?? task;
    const isOpen = isUnsent(card) && !isTaskDone(card.status) && !isTaskFailed(card.status);
    if (!isOpen || this.workflow.isJournalled(task.id) !== false) return;
    if (mirrorPendingRecord({ ...card, ...ending, progress: 100 })) return;
    surroundings.after(RETRY_MS, () => this.endUnjournalled(task, ending));
  }

  private showProgress = ({ state, task: { id, status }, message }: TaskLifecycleEvent): void => {
    const polls = this.polls.get(id) ?? 0;
    if (state === 'accepted') {
      this.polls.set(id, polls + 1);
      patchGenerationTask(id, { progress: pollProgress(polls) });
    } else if (state === 'awaiting_confirmation' && !message) {
      patchGenerationTask(id, { progress: status === '准备提交' ? 40 : 30 });
    } else if (state === 'unknown') {
      // After a restart the journal can still say "提交中" of a request that never arrived.
      patchGenerationTask(id, { status: '等待恢复', progress: 40 });
    } else if (state === 'result_ready' || state === 'terminal_failed') this.polls.delete(id);
  };
}
