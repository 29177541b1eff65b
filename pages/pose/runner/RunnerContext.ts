import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { ApiClient } from '../../api/ApiClient';
import { createPollBackoff } from '../../base/createPollBackoff';
import type { LegacyPendingRequest } from '../../tasks/pose-receipts/legacyJournal';
import type { PoseTerminalPhase } from '../../tasks/pose-receipts/PoseTerminalReceipt';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { cacheResultImages } from '../../tasks/records/resultImageCache';
import type { MessageReason, Tone } from '../../ui/Tone';
import { errorCodeOf, errorStatusOf } from './classifySubmitFailure';
import type { LegacyRequestList, RecordChanges } from './LegacyRequestList';
import { RetryTimers } from './RetryTimers';
import { isPoseThrottleBusy, POSE_REQUEST_CONCURRENCY, throttledPoseRequest } from './throttledPoseRequest';

export type LegacyCalls = Pick<
  ApiClient,
  'submitGeneration' | 'queryTask' | 'lookupOriginalGenerationRequest'
>;

export interface LegacyLifecycleEvent {
  task: GenerationTask;
  state:
    | PoseTerminalPhase
    | 'submitting'
    | 'unknown'
    | 'accepted'
    | 'lookup_retry'
    | 'query_retry'
    | 'query_protocol_error'
    | 'completed'
    | 'storage_blocked'
    | 'terminal_failed'
    | 'support_required'
    | 'save_directory_changed';
  message?: string;
}

type EventState = LegacyLifecycleEvent['state'];

interface RunnerOutlets {
  /** Looks up, queries or saves a request, whichever is due. Never fails. */
  step(id: string): Promise<unknown>;
  show(text: string, tone: Tone, reason?: MessageReason): void;
  onEvent(event: LegacyLifecycleEvent): void;
  onPreview(task: GenerationTask, images: string[]): void;
}

/** The host answers a repetition with the files that it has, so none is written twice. */
export const SAVE_RETRY_MS = 60_000;

export const RESULT_PENDING = '暂未取得结果，任务已保留';

/** What the steps of one runner share. All of it is lost with the page; the journal and the receipts are not. */
export class RunnerContext {
  readonly api: LegacyCalls;
  readonly list: LegacyRequestList;
  readonly outlets: RunnerOutlets;
  readonly timers = new RetryTimers((id) => void this.outlets.step(id));
  /** Task ids by record id, kept in case the journal refuses them. */
  readonly acceptedTaskIds = new Map<string, string>();
  /** Final pose replies, kept until their receipt is written. */
  readonly heldReplies = new Map<string, unknown>();
  /** Writes the receipt of a pose save that has ended, when the first attempt failed. */
  readonly heldSaves = new Map<string, () => Promise<void>>();
  readonly announced = new Set<string>();
  /** Slows down outfit queries. */
  readonly queryGate = createPollBackoff(undefined, 300);
  private readonly inFlight = { request: new Set<string>(), save: new Set<string>() };

  constructor(api: LegacyCalls, list: LegacyRequestList, outlets: RunnerOutlets) {
    this.api = api;
    this.list = list;
    this.outlets = outlets;
  }

  taskIdOf = ({ id, taskId }: GenerationTask): string | undefined => taskId ?? this.acceptedTaskIds.get(id);

  isInFlight(id: string): boolean {
    return this.inFlight.request.has(id);
  }

  /** Skips the work while work of the same kind runs for this record. */
  async once(kind: 'request' | 'save', id: string, work: () => Promise<void>): Promise<void> {
    const running = this.inFlight[kind];
    if (running.has(id)) return;
    running.add(id);
    try {
      await work();
    } finally {
      running.delete(id);
    }
  }

  store(id: string, changes: RecordChanges, state: EventState): LegacyPendingRequest {
    const record = this.list.update(id, changes);
    this.report(record, state);
    return record;
  }

  report(task: GenerationTask, state: EventState): void {
    this.outlets.onEvent({ task, state, message: task.message });
  }

  preview(task: GenerationTask): void {
    const { id, resultImages = [] } = task;
    cacheResultImages(id, resultImages, this.list.scope.accountScope);
    this.outlets.onPreview(task, resultImages);
  }

  showError = (error: unknown): void => {
    const { text, tone, reason } = failureMessage(error);
    this.outlets.show(text, tone, reason);
  };

  /** The record needs no further step. */
  forget(id: string): void {
    this.timers.cancel(id);
    this.acceptedTaskIds.delete(id);
    this.heldReplies.delete(id);
  }

  /** A lookup or query; those of large pose batches wait for their turn. */
  async ask<Result>(request: () => Promise<Result>, isBackground = false): Promise<Result> {
    const { list } = this;
    const isThrottled =
      list.isPose && (isBackground || list.read().length > POSE_REQUEST_CONCURRENCY || isPoseThrottleBusy());
    const ifCurrent = () => {
      list.assertCurrent();
      return request();
    };
    const result = await (isThrottled ? throttledPoseRequest(ifCurrent) : request());
    list.assertCurrent();
    return result;
  }

  reportLegacyDiagnostic(
    task: GenerationTask,
    phase: 'submit' | 'query' | 'save' | 'lookup',
    error: unknown,
  ): void {
    const code = /^[\w-]{1,48}$/.exec(errorCodeOf(error))?.[0] ?? 'unknown';
    const event = {
      requestId: task.id,
      model: task.selectedClientModel ?? '',
      phase,
      status: errorStatusOf(error),
      code,
    };
    void globalThis.orvanta?.outfitDiagnosticEvent?.(event).catch(() => {});
  }
}
