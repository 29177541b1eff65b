import { createStore } from 'zustand/vanilla';
import { customerMessage, UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import {
  accountScopeOf,
  currentAccountScope,
  isCurrentAccountScope,
  scopedStorageKey,
} from '../../base/accountScope';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { surroundings } from '../../base/surroundings';
import { writeVerified } from '../../base/writeVerified';
import { type LocalAssetItem, loadLocalAssets } from '../../library/localAssets';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { noMessage } from '../../ui/Tone';
import { BatchRunners } from '../BatchRunners';
import type { FaceBox } from '../detection/faceBoxes';
import { groupPosesBySignature, type OutfitPoseGroups } from '../detection/groupPosesBySignature';
import { mosaicFaces } from '../detection/mosaicFaces';
import { detectOutfitPoseSignature } from '../detection/outfitPoseDetection';
import type { PoseSignature } from '../detection/poseSignature';
import { SendQueue } from '../poseBatch';
import { allocateOutfitPairs, assertAllocatable } from './allocateOutfitPairs';
import { buildOutfitBatch, planMaskedUploads } from './buildOutfitBatch';
import type { OutfitSettings } from './buildOutfitTaskDraft';
import { FaceMasker } from './FaceMasker';
import { importOutfitFiles } from './importOutfitFiles';
import { MaterialFiles } from './MaterialFiles';
import {
  initialOutfitState,
  type MaterialKind,
  type OutfitChanges,
  type OutfitMaterial,
  type OutfitState,
} from './OutfitState';
import {
  assertRoomFor,
  NEEDS_ALLOCATION,
  newBatchId,
  withAllQuantities,
  withMaterial,
  withoutMaterial,
  withQuantity,
} from './outfitChanges';
import { outfitDraftText, restoreOutfitDraft } from './outfitDraft';

export interface OutfitWorkspaceOptions {
  apiClient: ApiClient;
  session: AccountSession;
  businessMode: BusinessMode;
}

const DRAFT_NOT_SAVED = '工作区草稿无法保存，请保留当前素材并检查本地存储；尚未提交生成';
const DETECTIONS_AT_ONCE = 2;

/** The outfit page's materials, settings and batches, for one sign-in and business mode. It is started once. */
export class OutfitWorkspace {
  readonly runners: BatchRunners;
  private readonly options: OutfitWorkspaceOptions;
  private readonly store = createStore<OutfitState>(() => initialOutfitState);
  private readonly scope = currentAccountScope();
  private readonly draftKey: string;
  private readonly lifetime = new AbortController();
  private readonly files = new MaterialFiles();
  private readonly masker = new FaceMasker(this.store, this.files);
  private readonly sendQueue = new SendQueue();
  /** By base photo; null after a failed detection, which is not tried again. */
  private readonly signatures = new Map<string, PoseSignature | null>();

  constructor(options: OutfitWorkspaceOptions) {
    this.options = options;
    this.runners = new BatchRunners(options.apiClient, options.businessMode);
    this.draftKey = scopedStorageKey(`orvx.outfit.workspace.v1:${options.businessMode}`, this.scope);
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  async start(): Promise<void> {
    this.runners.start();
    this.masker.start();
    try {
      const text = surroundings.storage.getItem(this.draftKey);
      const listImages = async () => (await loadLocalAssets({ kind: 'image' })).items;
      if (text) this.set(await restoreOutfitDraft(text, listImages));
    } catch (error) {
      this.set({ blocked: true });
      this.showFailure(error);
    }
    this.set({ activity: 'idle' });
  }

  stop(): void {
    this.lifetime.abort();
    this.runners.stop();
    this.masker.stop();
  }

  addFiles = (kind: MaterialKind, files: readonly File[]): Promise<void> =>
    this.add(kind, () => importOutfitFiles(kind, files, this.assertCurrent));

  addAssets = (kind: MaterialKind, assets: readonly LocalAssetItem[]): Promise<void> =>
    this.add(kind, async () => assets);

  removeMaterial = (kind: MaterialKind, id: string): void =>
    this.edit((state) => {
      this.signatures.delete(id);
      this.files.forget(id.slice(kind.length + 1));
      return withoutMaterial(state, kind, id);
    });

  setQuantity = (id: string, quantity: number): void =>
    this.edit((state) => withQuantity(state, id, quantity));

  setAllQuantities = (quantity: number): void => this.edit((state) => withAllQuantities(state, quantity));

  setAvoidDuplicatePoses = (avoidDuplicatePoses: boolean): void =>
    this.edit(() => ({ ...NEEDS_ALLOCATION, avoidDuplicatePoses }));

  changeSettings = (changes: Partial<OutfitSettings>): void =>
    this.edit(({ settings }) => ({ settings: this.runners.changedSettings(settings, changes) }));

  /** The chosen folder; none when the user cancelled or the draft changed meanwhile. */
  chooseOutputDir = (current: string): Promise<string | undefined> =>
    this.attempt(async () => {
      this.assertEditable();
      const revision = this.runners.draftRevision.current;
      const folder = await orvanta.selectDirectory(current);
      if (!folder || revision !== this.runners.draftRevision.current) return undefined;
      this.assertEditable();
      return folder;
    });

  /** The unmasked file of a base photo, for the mask editor. */
  originalBase = (id: string): Promise<File | undefined> =>
    this.attempt(async () => {
      const { face, models } = this.state;
      const photo = models.find((model) => model.id === id);
      if (!face || !photo) return undefined;
      this.assertEditable();
      const file = await this.files.read(photo.asset);
      return this.isCurrent() && face === this.state.face && models === this.state.models ? file : undefined;
    });

  /** Rejects on failure, which the mask editor shows. */
  applyFaceBoxes = async (id: string, boxes: readonly FaceBox[]): Promise<void> => {
    this.assertEditable();
    const photo = this.state.models.find((model) => model.id === id);
    if (!photo || !this.state.face) throw new UserRefusal('请重新选择要处理的底图');
    await this.during('materials', async () => {
      const file = await mosaicFaces(await this.files.read(photo.asset), boxes);
      this.assertCurrent();
      this.commit({
        manualBoxes: { ...this.state.manualBoxes, [id]: boxes },
        masks: {
          ...this.state.masks,
          [id]: this.masker.withPreview(file, { boxes: [...boxes], needsReview: false }),
        },
        allocationBatchId: newBatchId(),
        message: noMessage,
      });
    });
  };

  /** Works in a blocked workspace too: paid results must stay within reach. */
  saveTask = async (task: GenerationTask): Promise<void> => {
    if (!this.isCurrent() || this.isBusy) return;
    await this.attempt(() => this.during('preparing', () => this.runners.save(task)));
  };

  /**
   * Allocates afresh, uploads, and queues the batch. The form is free again as soon as the batch is queued; the promise
   * settles when it has been sent.
   */
  startBatch = (outputDir: string): Promise<void> =>
    this.attempt(async () => {
      this.assertEditable();
      let isQueued = false;
      const enqueue = (send: () => Promise<void>) => {
        this.assertCurrent();
        isQueued = true;
        this.set({ activity: 'idle' });
        return this.sendQueue.enqueue(this.isCurrent, send);
      };
      try {
        this.set({ activity: 'preparing', message: noMessage });
        await this.allocate();
        this.assertReadyToSend(outputDir);
        const { settings, allocationBatchId } = this.state;
        const context = { ...this.options, outputDir, files: this.files, assertCurrent: this.assertCurrent };
        const plan = await planMaskedUploads(this.state, context);
        const build = () =>
          buildOutfitBatch(this.state, plan, context).catch((error) => {
            // The runner shows the failure, and an upload's own text may be technical.
            throw new UserRefusal(customerMessage(error));
          });
        await this.runners.submit(settings.model, allocationBatchId, build, {
          isCurrent: this.isCurrent,
          enqueue,
        });
      } finally {
        // After queueing, the activity may be the next batch's.
        if (!isQueued) this.set({ activity: 'idle' });
      }
    });

  private async allocate(): Promise<void> {
    assertAllocatable(this.state);
    const poseGroups = this.state.avoidDuplicatePoses ? await this.detectPoseGroups() : this.state.poseGroups;
    const { pairs, warnings } = allocateOutfitPairs({ ...this.state, poseGroups });
    this.commit({
      pairs,
      poseGroups,
      allocationWarnings: warnings,
      allocationDirty: false,
      allocationMode: 'auto',
      allocationBatchId: newBatchId(),
      activity: 'preparing',
      message: noMessage,
    });
  }

  private async detectPoseGroups(): Promise<OutfitPoseGroups> {
    const { models, poseGroups } = this.state;
    this.set({ activity: 'poses', message: { text: '正在本地识别模特姿势…', tone: 'working' } });
    const detect = async ({ id, asset }: OutfitMaterial) => {
      const signature = this.files
        .read(asset)
        .then((file) => detectOutfitPoseSignature(file, this.lifetime.signal));
      this.signatures.set(id, await signature.catch(() => null));
    };
    const unknown = models.filter(
      ({ id }) => poseGroups[id]?.status !== 'manual' && !this.signatures.has(id),
    );
    await runWithConcurrency(unknown, detect, {
      concurrency: DETECTIONS_AT_ONCE,
      assertCurrent: this.assertCurrent,
    });
    return groupPosesBySignature(models, this.signatures, poseGroups);
  }

  private assertReadyToSend(outputDir: string): void {
    const { missingFace, settings, pairs } = this.state;
    if (missingFace) throw new UserRefusal('指定脸素材已移除，请重新选择或移除图一后再生成');
    if (!outputDir.trim()) throw new UserRefusal('请先选择保存目录');
    if (!globalThis.orvanta)
      throw new UserRefusal('当前环境无法保存生成结果，请在桌面客户端选择有效保存目录后再生成');
    this.runners.assertCanSubmit(settings);
    if (pairs.length === 0) throw new UserRefusal('请先选择新组合；已提交或已完成的组合会自动跳过');
  }

  private add(kind: MaterialKind, obtain: () => Promise<readonly LocalAssetItem[]>): Promise<void> {
    return this.attempt(() => {
      this.assertEditable();
      this.set({ message: { text: '正在准备本地素材…', tone: 'working' } });
      return this.during('materials', async () => {
        const assets = await obtain();
        assertRoomFor(this.state, kind, assets.length);
        for (const asset of assets) this.commit(withMaterial(this.state, kind, asset));
        this.set({ message: { text: '素材已保存在本地，可选择配对；准备生成时才上传', tone: 'neutral' } });
      });
    });
  }

  private edit(change: (state: OutfitState) => OutfitChanges): void {
    try {
      this.assertEditable();
      this.commit({ ...change(this.state), message: noMessage });
    } catch (error) {
      this.showFailure(error);
    }
  }

  /** Applies the changes and saves the draft. */
  private commit(changes: OutfitChanges): void {
    this.assertCurrent();
    this.set(changes);
    try {
      writeVerified(this.draftKey, outfitDraftText(this.state), DRAFT_NOT_SAVED);
    } catch (error) {
      this.set({ blocked: true });
      throw error;
    }
    this.runners.runnerOf(this.state.settings.model).invalidateQuote();
  }

  private async during(activity: OutfitState['activity'], work: () => Promise<void>): Promise<void> {
    this.set({ activity });
    await work().finally(() => this.set({ activity: 'idle' }));
  }

  private async attempt<Result>(step: () => Promise<Result>): Promise<Result | undefined> {
    try {
      return await step();
    } catch (error) {
      this.showFailure(error);
      return undefined;
    }
  }

  private showFailure(error: unknown): void {
    this.set({ message: { text: customerMessage(error), tone: 'error' } });
  }

  private assertEditable(): void {
    this.assertCurrent();
    if (this.state.blocked) throw new UserRefusal('工作区草稿无法读取，请保留本地数据并联系支持');
    if (this.isBusy) throw new UserRefusal('正在提交本批任务，请稍候');
  }

  private assertCurrent = (): void => {
    if (!this.isCurrent()) throw new UserRefusal('账号或工作区已切换，原操作已停止');
  };

  private isCurrent = (): boolean =>
    !this.lifetime.signal.aborted &&
    isCurrentAccountScope(this.scope) &&
    accountScopeOf(this.options.session) === this.scope.accountScope;

  private set(changes: OutfitChanges): void {
    if (this.isCurrent()) this.store.setState(changes);
  }

  private get isBusy(): boolean {
    return this.state.activity !== 'idle' || this.runners.isBusy;
  }

  private get state(): OutfitState {
    return this.store.getState();
  }
}
