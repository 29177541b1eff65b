import { createStore } from 'zustand/vanilla';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { ApiClient } from '../../api/ApiClient';
import { surroundings } from '../../base/surroundings';
import { type GenerationTask, isUnsettled } from '../../tasks/records/GenerationTask';
import {
  findActiveTask,
  findAutoRestorableTask,
  isOfPage,
  pageTasks,
  patchGenerationTask,
} from '../../tasks/records/generationTaskStore';
import { unansweredFor, waitingText } from '../../tasks/records/unansweredRequests';
import { watchUntil } from '../../tasks/records/watchUntil';
import { LegacyVideoRecovery } from '../../tasks/recovery/LegacyVideoRecovery';
import type { MessageReason } from '../../ui/Tone';
import { type GenerationMode, type GenerationOrder, ORDER_UNDER_WAY, orderRefusal } from './GenerationOrder';
import { generationKey } from './generationRequest';
import { isGenerationPageTask, sendLegacyGeneration } from './sendLegacyGeneration';

/** The page reports the record with this id, if there is one. */
export type GenerationRunState = { id?: string } & (
  | { step: 'following' | 'sending' }
  /** Nothing was accepted. The record is that of the request which the order waits for. */
  | { step: 'refused'; message: string; reason?: MessageReason }
);

const DOUBLE_CLICK_MS = 1_000;

/** A record that has no task id and no request to look up. */
const isUntraceable = (task: GenerationTask): boolean =>
  !isUnsettled(task) && !task.generationSubmissionState;

/**
 * The legacy requests of one generation page. Open image requests of earlier sessions are resumed by the app-wide
 * recovery, which cuts by the stored ratio; videos are resumed here.
 */
export class GenerationRuns {
  private readonly store = createStore<GenerationRunState>(() => ({ step: 'following' }));
  private readonly api: ApiClient;
  private readonly place: [GenerationMode, BusinessMode];
  private readonly videoRecovery: LegacyVideoRecovery | undefined;
  private lastPressAt = Number.NEGATIVE_INFINITY;
  private stopWatching = () => {};

  constructor(api: ApiClient, actorUserId: number, page: GenerationMode, businessMode: BusinessMode) {
    this.api = api;
    this.place = [page, businessMode];
    const isOwn = (task: GenerationTask) => isOfPage(page, businessMode)(task) && isGenerationPageTask(task);
    this.videoRecovery = page === 'video' ? new LegacyVideoRecovery(api, actorUserId, isOwn) : undefined;
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  /** Returns the record that the page resumes. */
  start(): GenerationTask | undefined {
    const active = findActiveTask(...this.place);
    // The buyer-show and video pages share their page keys with this one, and their records are theirs.
    const mayBeForeign = this.place[0] === 'video' || this.place[0] === 'buyer_show';
    if (active && !mayBeForeign && isUntraceable(active)) {
      const message = '本地没有任务号，需在历史或工单中处理';
      patchGenerationTask(active.id, { status: '恢复失败', progress: 100, message });
    }
    const restored = active ?? findAutoRestorableTask(...this.place);
    if (restored) this.follow(restored);
    this.videoRecovery?.start();
    return restored;
  }

  stop(): void {
    this.videoRecovery?.stop();
    this.stopWatching();
  }

  follow({ id }: GenerationTask): void {
    if (this.getState().step !== 'sending') this.store.setState({ step: 'following', id }, true);
  }

  dismissRefusal(): void {
    const { step, id } = this.getState();
    if (step === 'refused') this.store.setState({ step: 'following', id }, true);
  }

  /** Records a press. Ignored presses count too: the answer can arrive between the two clicks of a double click. */
  isSecondClick(): boolean {
    const previous = this.lastPressAt;
    this.lastPressAt = surroundings.now();
    return Math.abs(this.lastPressAt - previous) < DOUBLE_CLICK_MS;
  }

  /** A press is ignored until the service has answered the one before. Polling and saving don't block the form. */
  async run(order: GenerationOrder): Promise<void> {
    const isSending = this.getState().step === 'sending';
    const refuse = (message: string, reason?: MessageReason, id?: string) =>
      this.store.setState({ step: 'refused', message, reason, id }, true);
    const refusal = isSending ? '' : orderRefusal(order);
    if (refusal) return refuse(refusal);
    const key = generationKey(order);
    const findOpen = () => unansweredFor([key], pageTasks(...this.place));
    const open = isSending ? undefined : findOpen();
    if (open) {
      refuse(waitingText(open, ORDER_UNDER_WAY), 'repeated', open.id);
      const refused = this.getState();
      this.stopWatching();
      this.stopWatching = watchUntil(
        () => !findOpen(),
        () => this.getState() === refused && this.dismissRefusal(),
      );
      return;
    }
    if (this.isSecondClick() || isSending) return;
    const { id, answered } = sendLegacyGeneration(this.api, order);
    this.store.setState({ step: 'sending', id }, true);
    const { step, message, reason } = await answered;
    if (step === 'failed') refuse(message, reason);
    else this.store.setState({ step: 'following', id }, true);
  }
}
