import { createStore } from 'zustand/vanilla';
import { customerMessage, UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { currentAccountScope, isCurrentAccountScope } from '../../base/accountScope';
import { isWithin } from '../../base/isWithin';
import { makeClientRequestId } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { type LocalAssetItem, loadLocalAssets } from '../../library/localAssets';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { type Message, noMessage } from '../../ui/Tone';
import { BatchRunners } from '../BatchRunners';
import { SendQueue } from '../poseBatch';
import { isUnsubmitted } from './pendingSummary';
import { assertImportable, importMaterial, type MaterialKind, placeMaterials } from './placeMaterials';
import {
  emptyDraft,
  loadPoseGenerationDraft,
  type PoseGenerationDraft,
  type PoseGenerationSettings,
  roundPlaceOf,
  savePoseGenerationDraft,
  totalOf,
} from './poseGenerationDraft';
import { countUnusedRoundPoses, startNewPoseRound } from './poseRound';
import { type AssetsById, poseBatchRefusal, preparePoseBatch } from './preparePoseBatch';
import { ReferenceUploads } from './ReferenceUploads';

const REPEATED_PRESS_MS = 600;

export interface PoseGenerationOptions {
  apiClient: ApiClient;
  session: AccountSession;
  businessMode: BusinessMode;
}

interface PoseGenerationState {
  draft: PoseGenerationDraft;
  assets: AssetsById;
  activity: 'loading' | 'importing' | 'preparing' | 'idle';
  /** The requests of batches in the send queue. */
  sending: readonly string[];
  message: Message;
}

/** The form of pose generation and its two runners, for one sign-in and business mode. */
export class PoseGenerationWorkspace {
  readonly options: PoseGenerationOptions;
  readonly runners: BatchRunners;
  private readonly store = createStore<PoseGenerationState>(() => ({
    draft: emptyDraft,
    assets: new Map(),
    activity: 'loading',
    sending: [],
    message: noMessage,
  }));
  private readonly scope = currentAccountScope();
  private readonly queue = new SendQueue();
  private readonly uploads: ReferenceUploads;
  private isLive = true;
  /** The draft could not be read or written; nothing may overwrite it. */
  private isBlocked = false;
  private lastPress?: { draft: PoseGenerationDraft; at: number };

  constructor(options: PoseGenerationOptions) {
    this.options = options;
    this.runners = new BatchRunners(options.apiClient, options.businessMode, 'pose_generation');
    this.uploads = new ReferenceUploads(options.apiClient);
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  async start(): Promise<void> {
    this.runners.start();
    try {
      const { draft, isOld } = loadPoseGenerationDraft(this.options.businessMode);
      const assets = new Map(
        (draft === emptyDraft ? [] : (await loadLocalAssets({ kind: 'image' })).items).map((asset) => [
          asset.id,
          asset,
        ]),
      );
      const garments = draft.garments.filter(({ assetId }) => assets.has(assetId));
      const model = draft.model && assets.has(draft.model.assetId) ? draft.model : null;
      const text =
        (garments.length < draft.garments.length &&
          '部分服装图片已从本地资产库移除，请重新添加；原任务仍可恢复') ||
        (model !== draft.model && '模特图片已从本地资产库移除，请重新添加；原任务仍可恢复') ||
        (isOld ? '旧草稿首张图片已保留为模特，请重新添加服装图片并设置数量；原已提交任务仍按原请求恢复' : '');
      this.change({ draft: { ...draft, model, garments }, assets, message: { text, tone: 'warning' } });
    } catch (error) {
      this.isBlocked = true;
      this.report(error);
    }
    this.change({ activity: 'idle' });
  }

  stop(): void {
    this.isLive = false;
    this.runners.stop();
  }

  edit(change: (draft: PoseGenerationDraft) => PoseGenerationDraft): void {
    try {
      this.assertIdle();
      this.save(change(this.getState().draft));
    } catch (error) {
      this.report(error);
    }
  }

  changeSettings = (changes: Partial<PoseGenerationSettings>): void =>
    this.edit((draft) => ({ ...draft, settings: this.runners.changedSettings(draft.settings, changes) }));

  restartPoseRound = (): void =>
    this.edit((draft) => {
      startNewPoseRound(this.options.businessMode);
      return { ...draft };
    });

  unusedCount(): number {
    const { draft } = this.getState();
    return countUnusedRoundPoses(
      roundPlaceOf(this.options.businessMode, draft),
      draft.pool,
      draft.settings.mode,
    );
  }

  addLibraryAssets = (kind: MaterialKind, assets: readonly LocalAssetItem[]): void =>
    this.edit(() => this.placed(kind, assets));

  importFiles = (kind: MaterialKind, files: readonly File[]): Promise<void> =>
    this.operate('importing', true, async () => {
      assertImportable(this.getState().draft, kind, files);
      this.say('正在准备本地图片…');
      for (const file of files) this.save(this.placed(kind, [await importMaterial(kind, file)]));
    });

  /** The form is free again once the batch is stored and queued; the next batch is sent after it. */
  async generate(outputDir: string): Promise<void> {
    const { apiClient: api, session, businessMode } = this.options;
    const { draft, assets, sending } = this.getState();
    // With reused uploads the form is free again before a second key press arrives.
    const { lastPress } = this;
    if (sending.length > 0 && lastPress?.draft === draft && isWithin(REPEATED_PRESS_MS, lastPress.at)) return;
    this.lastPress = { draft, at: surroundings.now() };
    const ids = Array.from({ length: totalOf(draft) }, () => makeClientRequestId('pose-generation', session));
    const batchId = makeClientRequestId('pose-generation-batch', session);
    const { isCurrent, assertCurrent } = this;
    const build = () =>
      preparePoseBatch({
        api,
        session,
        draft,
        assets,
        outputDir,
        batchId,
        ids,
        uploads: this.uploads,
        round: roundPlaceOf(businessMode, draft),
        isWanted: isCurrent,
        assertWanted: assertCurrent,
        say: this.say,
      }).finally(() => this.say(''));
    await this.operate('preparing', true, () => {
      const refusal = poseBatchRefusal(draft, assets, outputDir);
      if (refusal) throw new UserRefusal(refusal);
      this.runners.assertCanSubmit(draft.settings);
      this.change({ sending: [...this.getState().sending, ...ids] });
      return new Promise((release) => {
        const enqueue = (send: () => Promise<void>) => {
          release();
          return this.queue.enqueue(isCurrent, send);
        };
        void this.runners
          .submit(draft.settings.model, batchId, build, { isCurrent, enqueue })
          .catch(this.report)
          .finally(() => {
            this.change({ sending: this.getState().sending.filter((id) => !ids.includes(id)) });
            release();
          });
      });
    });
  }

  /** Asks about sent requests now; it sends nothing. */
  recover = (): Promise<void> =>
    this.forLeftOver(false, async (legacyIds, v2Ids) => {
      await this.runners.legacy.recoverPending(legacyIds);
      await this.runners.v2.recoverPending(v2Ids);
    });

  continueUnsubmitted = (): Promise<void> =>
    this.forLeftOver(true, async (legacyIds, v2Ids) => {
      if (legacyIds.length > 0) await this.runners.legacy.continueUnsubmitted(legacyIds);
      await this.runners.v2.recoverPending(v2Ids);
    });

  cancelUnsubmitted = (): Promise<void> =>
    this.forLeftOver(true, async (legacyIds, v2Ids) => {
      if (legacyIds.length > 0) await this.runners.legacy.cancelPending(legacyIds);
      if (v2Ids.length > 0) await this.runners.v2.cancelPending(v2Ids);
    });

  saveTask = (task: GenerationTask): Promise<void> =>
    this.operate('preparing', false, () => this.runners.save(task));

  /** Acts on the unsent or on the sent requests that no queued batch holds. */
  private forLeftOver(
    unsent: boolean,
    action: (legacyIds: string[], v2Ids: string[]) => Promise<void>,
  ): Promise<void> {
    const idsOf = (pending: readonly GenerationTask[]) =>
      pending
        .filter((task) => isUnsubmitted(task) === unsent && !this.getState().sending.includes(task.id))
        .map(({ id }) => id);
    const { legacy, v2 } = this.runners;
    return this.operate('preparing', false, () =>
      action(idsOf(legacy.getState().pending), idsOf(v2.getState().pending)),
    );
  }

  private isCurrent = (): boolean => this.isLive && isCurrentAccountScope(this.scope);

  private assertCurrent = (): void => {
    if (!this.isCurrent()) throw new UserRefusal('账号或工作区已切换，原操作已停止');
  };

  private assertIdle(needsDraft = true): void {
    this.assertCurrent();
    if (needsDraft && this.isBlocked) throw new UserRefusal('工作区草稿无法读取，请保留本地数据并联系支持');
    if (this.getState().activity !== 'idle' || this.runners.isBusy)
      throw new UserRefusal('正在处理本批任务，请稍候');
  }

  private change(changes: Partial<PoseGenerationState>): void {
    if (this.isCurrent()) this.store.setState(changes);
  }

  private say = (text: string): void => this.change({ message: { text, tone: 'working' } });

  private report = (error: unknown): void =>
    this.change({ message: { text: customerMessage(error), tone: 'error' } });

  private async operate(
    activity: 'importing' | 'preparing',
    needsDraft: boolean,
    work: () => Promise<void>,
  ): Promise<void> {
    try {
      this.assertIdle(needsDraft);
    } catch (error) {
      return this.report(error);
    }
    this.change({ activity, message: noMessage });
    await Promise.resolve().then(work).catch(this.report);
    this.change({ activity: 'idle' });
  }

  private placed(kind: MaterialKind, added: readonly LocalAssetItem[]): PoseGenerationDraft {
    if (added.length === 0 || added.some((asset) => asset.kind !== 'image'))
      throw new UserRefusal('请选择图片素材');
    const { draft, assets } = this.getState();
    this.change({ assets: new Map([...assets, ...added.map((asset) => [asset.id, asset] as const)]) });
    return placeMaterials(
      draft,
      kind,
      added.map(({ id, name }) => ({ assetId: id, name })),
    );
  }

  private save(draft: PoseGenerationDraft): void {
    this.assertCurrent();
    this.change({ draft, message: noMessage });
    this.runners.draftRevision.current += 1;
    try {
      savePoseGenerationDraft(this.options.businessMode, draft);
    } catch (error) {
      this.isBlocked = true;
      throw error;
    }
  }
}
