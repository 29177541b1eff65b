import { createStore } from 'zustand/vanilla';
import type { MannequinConfirmationReceipt } from '../../../contracts/pose/mannequinReceipts';
import type { ApiClient } from '../../api/ApiClient';
import { type AccountScope, currentAccountScope, isCurrentAccountScope } from '../../base/accountScope';
import { createPollBackoff } from '../../base/createPollBackoff';
import { randomUuid } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { assertStillCurrent, PoseScopeChangedError, whileCurrent } from '../assertStillCurrent';
import {
  createMannequinPreparationController,
  type MannequinPreparationController,
} from './createMannequinPreparationController';
import {
  type MannequinPreparation,
  type PosePreparationPhase,
  posePreparationPhase,
} from './MannequinPreparation';
import { prepareAndConfirmMannequin, sendMannequinConfirmation } from './prepareMannequin';
import { type MannequinRecoveryItem, recoverMannequinPreparations } from './recoverMannequinPreparations';
import { type PoseUploadProgress, poseUploadProblem, uploadPoseImages } from './uploadPoseImages';

export const MANNEQUIN_RECOVERY_INTERVAL_MS = 10_000;

export interface MannequinRuntimeSnapshot {
  processing: boolean;
  notice: string;
  /** Rises whenever a conversion has ended: listings are out of date then. */
  revision: number;
  /** By reference asset id. */
  statuses: Readonly<Record<string, PosePreparationPhase>>;
  entries: readonly MannequinPreparation[];
}

const mannequinNotice = (error: unknown, fallback: string): string =>
  error instanceof PoseScopeChangedError ? '账号已切换，原操作已停止。' : fallback;

const chargeNotice = ({ chargedPoints }: MannequinConfirmationReceipt) =>
  `姿势已可使用，本次实扣 ${chargedPoints} 点。`;

/**
 * The only walker of an account's mannequin journal, shared by both pose pages. It runs one operation at a time: the
 * user's waits for a pass of the timer, and resolves to undefined while another of the user's runs.
 */
export class PoseMannequinRuntime {
  readonly controller: MannequinPreparationController;
  readonly store = createStore<MannequinRuntimeSnapshot>(() => ({
    processing: false,
    notice: '',
    revision: 0,
    statuses: {},
    entries: [],
  }));
  readonly getSnapshot = this.store.getState;
  readonly subscribe = this.store.subscribe;
  private readonly apiClient: ApiClient;
  private readonly scope: AccountScope;
  private readonly backoff = createPollBackoff();
  private readonly confirmationListeners = new Set<(receipt: MannequinConfirmationReceipt) => void>();
  private readonly queryErrorIds = new Set<string>();
  private readonly failedAssetIds = new Set<string>();
  private cancelTimer: (() => void) | null = null;
  private busy = false;
  /** The timer's pass, while it runs. Never rejects. */
  private timerPass: Promise<unknown> | null = null;

  constructor(apiClient: ApiClient, scope = currentAccountScope()) {
    this.apiClient = apiClient;
    this.scope = scope;
    this.controller = createMannequinPreparationController({
      accountScope: scope.accountScope,
      findPreparation: (id) =>
        whileCurrent(this.isCurrent, () => apiClient.findPoseMannequinPreparationByRequest(id)),
      findConfirmation: (id) =>
        whileCurrent(this.isCurrent, () => apiClient.findPoseMannequinConfirmationByRequest(id)),
      onChange: () => {
        this.publish();
        if (!this.cancelTimer) this.schedule();
      },
    });
    this.publish();
    this.schedule(0);
  }

  readonly isCurrent = (): boolean => isCurrentAccountScope(this.scope);

  /** Reports every confirmation, whichever page or pass completed it. */
  onConfirmed(listener: (receipt: MannequinConfirmationReceipt) => void): () => void {
    this.confirmationListeners.add(listener);
    return () => void this.confirmationListeners.delete(listener);
  }

  private reportConfirmed(receipt: MannequinConfirmationReceipt): void {
    if (!this.isCurrent()) return;
    this.failedAssetIds.delete(receipt.referenceAssetId);
    for (const listener of this.confirmationListeners) listener(receipt);
    this.completed();
  }

  dispose(): void {
    this.stopTimer();
    this.confirmationListeners.clear();
  }

  reconcileLibrary(readyIds: readonly string[], uploadedIds: readonly string[]) {
    return this.busy || !this.isCurrent() ? [] : this.controller.reconcileLibrary(readyIds, uploadedIds);
  }

  /** Unusable photos are refused together, with a notice. */
  async upload(
    files: readonly File[],
    readyAssetIds: Iterable<string> = [],
    progress: PoseUploadProgress = {},
  ) {
    const problem = poseUploadProblem(files);
    if (problem) return void this.publish({ notice: problem });
    return this.operate('姿势上传失败，请稍后重试。', async () => {
      this.publish({ notice: '正在上传并处理姿势图片…' });
      let settled = 0;
      const outcomes = await uploadPoseImages(files, {
        ...this.steps(),
        readyAssetIds,
        onStep: progress.onStep,
        onSettled: (index, outcome) => {
          settled += 1;
          if (outcome.assetId) this.failedAssetIds.delete(outcome.assetId);
          if (outcome.receipt) this.reportConfirmed(outcome.receipt);
          this.publish({ notice: `已处理 ${settled}/${files.length} 张姿势图片…` });
          progress.onSettled?.(index, outcome);
        },
      });
      const usable = outcomes.filter(({ receipt, skipped }) => receipt || skipped === 'ready').length;
      const rest = outcomes.length - usable;
      const notice = rest
        ? `${usable} 张已可使用，${rest} 张尚未完成，可在待处理列表查看。`
        : `${usable} 张姿势已可使用。`;
      this.completed({ notice });
      return outcomes;
    });
  }

  convert(referenceAssetId: string) {
    return this.operate('转换结果待确认，请稍后查看状态。', async () => {
      this.failedAssetIds.delete(referenceAssetId);
      const onStatus = (status: string) =>
        this.publish({ notice: status === 'unknown' ? '状态暂未确认，正在自动查询…' : '正在处理姿势图片…' });
      onStatus('queued');
      const receipt = await prepareAndConfirmMannequin(referenceAssetId, { ...this.steps(), onStatus });
      assertStillCurrent(this.isCurrent);
      this.publish({ notice: receipt ? chargeNotice(receipt) : '姿势准备已完成，请点继续转换后确认。' });
      if (receipt) this.reportConfirmed(receipt);
      return receipt;
    });
  }

  confirm(clientRequestId: string) {
    return this.operate('转换结果待确认或暂未完成，请稍后查看状态。', async () => {
      const request = this.controller.beginConfirmation(clientRequestId, randomUuid());
      this.publish({ notice: '正在核对处理结果…' });
      const receipt = await sendMannequinConfirmation(clientRequestId, request, this.steps());
      assertStillCurrent(this.isCurrent);
      this.publish({ notice: chargeNotice(receipt) });
      this.reportConfirmed(receipt);
      return receipt;
    });
  }

  /** Looks up every entry, and confirms the ready ones inside their window. Only the timer heeds the back-off. */
  recover({ isAsked = true } = {}) {
    return this.walk({
      confirm: (request) => this.apiClient.confirmPoseMannequin(request),
      admit: (entry) => this.backoff.begin(entry.clientRequestId, entry.startedAt, isAsked),
    });
  }

  /** Looks up one photo at the user's request. Confirms nothing. */
  lookUp(referenceAssetId: string) {
    return this.walk({
      admit: (entry) =>
        entry.referenceAssetId === referenceAssetId &&
        this.backoff.begin(entry.clientRequestId, entry.startedAt, true),
    });
  }

  private walk(options: Pick<Parameters<typeof recoverMannequinPreparations>[1], 'confirm' | 'admit'>) {
    return this.operate('部分状态暂未确认，正在自动查询。', async () => {
      const summary = await recoverMannequinPreparations(this.controller, {
        ...options,
        isCurrent: this.isCurrent,
        onItem: (item) => this.recordItem(item),
      });
      if (summary.items.length === 0) return summary;
      let notice = '姿势状态已更新。';
      if (summary.failedCount > 0) notice = '部分状态暂未确认，正在自动查询。';
      else if (this.controller.readAll().length > 0) notice = '状态已更新，未完成的姿势将继续自动查询。';
      this.publish({ notice });
      return summary;
    });
  }

  private recordItem(item: MannequinRecoveryItem): void {
    const { clientRequestId, referenceAssetId, state } = item;
    this.backoff.finish(clientRequestId, state === 'error');
    if (state === 'error') this.queryErrorIds.add(clientRequestId);
    else this.queryErrorIds.delete(clientRequestId);
    if (state === 'failed') this.failedAssetIds.add(referenceAssetId);
    if (item.state === 'receipt') this.reportConfirmed(item.receipt);
    else if (state === 'failed') this.completed();
    else this.publish();
  }

  private async operate<Result>(failureNotice: string, action: () => Promise<Result>) {
    if (this.timerPass) await this.timerPass;
    if (this.busy || !this.isCurrent()) return undefined;
    this.busy = true;
    this.stopTimer();
    this.publish({ processing: true });
    try {
      return await action();
    } catch (error) {
      this.publish({ notice: mannequinNotice(error, failureNotice) });
      throw error;
    } finally {
      this.busy = false;
      this.publish({ processing: false });
      this.schedule();
    }
  }

  private steps() {
    return { api: this.apiClient, controller: this.controller, isCurrent: this.isCurrent };
  }

  private completed(patch: Partial<MannequinRuntimeSnapshot> = {}): void {
    this.publish({ ...patch, revision: this.getSnapshot().revision + 1 });
  }

  private publish(patch: Partial<MannequinRuntimeSnapshot> = {}): void {
    if (!this.isCurrent()) return;
    const entries = this.controller.readAll();
    const statuses: Record<string, PosePreparationPhase> = {};
    for (const assetId of this.failedAssetIds) statuses[assetId] = 'failed';
    for (const entry of entries) {
      const isUnknown = this.queryErrorIds.has(entry.clientRequestId);
      statuses[entry.referenceAssetId] = isUnknown ? 'unknown' : posePreparationPhase(entry);
    }
    this.store.setState({ ...patch, statuses, entries });
  }

  private stopTimer(): void {
    this.cancelTimer?.();
    this.cancelTimer = null;
  }

  private schedule(delay = MANNEQUIN_RECOVERY_INTERVAL_MS): void {
    this.stopTimer();
    if (this.busy || !this.isCurrent() || this.controller.readAll().length === 0) return;
    this.cancelTimer = surroundings.after(delay, () => {
      this.cancelTimer = null;
      // A failed pass has published its notice and scheduled the next one.
      const pass = this.recover({ isAsked: false }).catch(() => {});
      this.timerPass = pass.finally(() => {
        this.timerPass = null;
      });
    });
  }
}

const runtimes = new WeakMap<ApiClient, PoseMannequinRuntime>();

/** The runtime of the account that is signed in. It goes on recovering while no pose page is shown. */
export function getPoseMannequinRuntime(apiClient: ApiClient): PoseMannequinRuntime {
  const known = runtimes.get(apiClient);
  if (known?.isCurrent()) return known;
  known?.dispose();
  const runtime = new PoseMannequinRuntime(apiClient);
  runtimes.set(apiClient, runtime);
  return runtime;
}
