import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { assertReadable } from '../../api/uploads/assertReadable';
import { makeClientRequestId } from '../../base/requestIds';
import type { LocalAssetItem } from '../../library/localAssets';
import { whileReplacing } from '../../tasks/generation-v2/whileReplacing';
import { poseGenerationTasks } from '../../tasks/pose-receipts/poseGenerationTasks';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { pageTasks } from '../../tasks/records/generationTaskStore';
import { poolAddress, requestKeys } from '../../tasks/records/requestKey';
import { isAt } from '../../tasks/records/requestStage';
import { noMessage } from '../../ui/Tone';
import {
  type BatchPress,
  type BatchState,
  BatchWorkspace,
  type BatchWorkspaceOptions,
  initialBatchState,
} from '../BatchWorkspace';
import { type BatchPicture, numberedPictures } from '../batchPictures';
import { importImageFile } from '../imageMaterials';
import { type PosePoolEntry, poseKey } from './assignPoses';
import { poseRequest } from './buildPoseGenerationTask';
import { assertImportable, type MaterialKind, placeMaterial } from './placeMaterial';
import {
  assertValidSettings,
  assetIdsOf,
  emptyDraft,
  extraAssetId,
  layoutOf,
  loadPoseGenerationDraft,
  type PoseGenerationDraft,
  type PoseGenerationSettings,
  roundPlaceOf,
  savePoseGenerationDraft,
  withGarmentCount,
  withPool,
} from './poseGenerationDraft';
import { countUnusedRoundPoses, type RoundPlace, recentCyclePoseKeys, startNewPoseRound } from './poseRound';
import { type AssetsById, assertPoseBatchReady, preparePoseBatch } from './preparePoseBatch';
import { ReferenceUploads } from './ReferenceUploads';

interface PoseGenerationState extends BatchState {
  readonly draft: PoseGenerationDraft;
  readonly assets: AssetsById;
}

const STOPPED = '本批尚未提交的任务已停止';

/** The pose-generation page's materials, settings and batches. */
export class PoseGenerationWorkspace extends BatchWorkspace<PoseGenerationState> {
  private readonly uploads = new ReferenceUploads(this.options.apiClient);
  /** Rises with every stop action; the batches started before it send nothing more. */
  private stopVersion = 0;
  /** The requests of the last press. */
  private lastIds: readonly string[] = [];

  constructor(options: BatchWorkspaceOptions) {
    super(options, 'pose_generation', {
      ...initialBatchState,
      draft: emptyDraft,
      assets: new Map(),
    });
  }

  changeSettings = (changes: Partial<PoseGenerationSettings>): void =>
    this.editDraft((draft) => {
      assertValidSettings({ ...draft.settings, ...changes });
      const next = { ...draft, settings: this.runners.changedSettings(draft.settings, changes) };
      return changes.count && draft.garments.length === 1 ? withGarmentCount(next, changes.count) : next;
    });

  clearSlot = (kind: 'model' | 'background'): void => this.editDraft((draft) => ({ ...draft, [kind]: null }));

  removeGarment = (id: string): void =>
    this.editDraft((draft) => ({
      ...draft,
      garments: draft.garments.filter(({ assetId }) => assetId !== id),
    }));

  setGarmentCount = (assetId: string, count: number): void =>
    this.editDraft((draft) => withGarmentCount(draft, count, assetId));

  setAllGarmentCounts = (count: number): void => this.editDraft((draft) => withGarmentCount(draft, count));

  setPosePool = (poses: readonly PosePoolEntry[]): void => this.editDraft((draft) => withPool(draft, poses));

  restartPoseRound = (): void =>
    this.editDraft((draft) => {
      startNewPoseRound(this.options.businessMode);
      return draft;
    });

  unusedCount(): number {
    const { pool, settings } = this.state.draft;
    return countUnusedRoundPoses(this.roundPlace(), pool, settings.mode);
  }

  addLibraryAssets = (kind: MaterialKind, assets: readonly LocalAssetItem[]): void =>
    this.edit(() => this.placed(kind, assets));

  importFiles = (kind: MaterialKind, files: readonly File[]): Promise<void> =>
    this.attempt(() => {
      this.assertEditable();
      this.say('正在准备本地图片…');
      return this.during('materials', async () => {
        // Before the first of them is added.
        assertImportable(this.state.draft, kind, files);
        for (const file of files) await assertReadable(file);
        for (const file of files) {
          const asset = await importImageFile(kind, file, '图片无法保存到本地资产库', this.assertCurrent);
          this.commit(this.placed(kind, [{ ...asset, name: file.name }]));
        }
        this.set({ message: noMessage });
      });
    });

  generate = (outputDir: string, press: BatchPress = {}): Promise<void> => {
    const { apiClient: api, session, businessMode } = this.options;
    const { stopVersion, uploads, say } = this;
    const { draft, assets } = this.state;
    const isWanted = () => this.isCurrent() && stopVersion === this.stopVersion;
    const assertWanted = () => {
      this.assertCurrent();
      if (!isWanted()) throw new UserRefusal(STOPPED);
    };
    return this.runBatch(
      press,
      async (order) => {
        assertPoseBatchReady(draft, assets, outputDir);
        this.runners.assertCanSubmit(draft.settings);
        const { pictures } = order;
        const isRefused = (task: GenerationTask) => this.lastIds.includes(task.id) && isAt(task, 'failed');
        if (order.history().some(isRefused)) uploads.forget();
        this.lastIds = pictures.map(({ id }) => id);
        const replaced = press.isAnother ? [] : this.unsubmittedFor(pictures);
        const batchId = makeClientRequestId('pose-generation-batch', session);
        const round = this.roundPlace();
        const batch = { api, session, draft, assets, outputDir, batchId, pictures, uploads, round };
        const build = () =>
          preparePoseBatch({ ...batch, isWanted, assertWanted, say }).finally(() => say(''));
        try {
          const submit = () => this.runners.submit(draft.settings.model, batchId, build, order);
          const asked = pictures.map(({ key }) => key);
          const place = ['pose_generation', businessMode] as const;
          await whileReplacing(place, { asked, replaced }, this.runners, submit, order.history);
        } catch (error) {
          if (isWanted()) throw error;
        }
        if (isWanted()) return;
        // The step that noticed the stop has left a message about another cause.
        this.set({ message: { text: STOPPED, tone: 'neutral' } });
        await this.cancelWhenIdle(pictures.map(({ id }) => id));
      },
      isWanted,
    );
  };

  /** Stored requests that a restart, a new price or a failure left unsent. They wait for the user. */
  override unsubmitted(): GenerationTask[] {
    return this.runners.unsent().filter(({ id }) => !this.state.sending.includes(id));
  }

  /** Asks about sent requests now; it sends nothing. */
  recover = (ids?: readonly string[]): Promise<void> =>
    this.runExclusive(() =>
      this.runners.recoverSent(({ id }) => !this.state.sending.includes(id) && (ids?.includes(id) ?? true)),
    );

  continueUnsubmitted = (): Promise<void> =>
    this.runExclusive(() => this.runners.continueUnsent(this.unsubmitted()));

  /** Stops the batches under way, and cancels every request that has not left. */
  cancelUnsubmitted = (): Promise<void> => {
    this.stopVersion += 1;
    this.runners.stopOrders();
    this.set({ message: noMessage });
    return this.cancelWhenIdle(this.runners.unsent().map(({ id }) => id));
  };

  protected async restoreDraft(): Promise<Partial<PoseGenerationState>> {
    const { draft, isOld } = loadPoseGenerationDraft(this.options.businessMode);
    if (draft === emptyDraft) return {};
    const items = await this.readMaterials(assetIdsOf(draft));
    const assets = new Map(items.map((asset) => [asset.id, asset]));
    const garments = draft.garments.filter(({ assetId }) => assets.has(assetId));
    const model = draft.model && assets.has(draft.model.assetId) ? draft.model : null;
    const text =
      (garments.length < draft.garments.length &&
        '部分服装图片已从本地资产库移除，请重新添加；原任务仍可恢复') ||
      (model !== draft.model && '模特图片已从本地资产库移除，请重新添加；原任务仍可恢复') ||
      (isOld ? '旧草稿首张图片已保留为模特，请重新添加服装图片并设置数量；原已提交任务仍按原请求恢复' : '');
    return { draft: { ...draft, model, garments }, assets, message: { text, tone: 'warning' } };
  }

  protected order(): BatchPicture[] {
    const { draft } = this.state;
    const poses = poolAddress(...draft.pool.map(poseKey));
    const keys = requestKeys(
      (id, garment) => {
        const addressOf = (key: string) => {
          if (key === 'garment') return garment;
          if (key === 'pose') return poses;
          const isSlot = key === 'model' || key === 'background';
          return poolAddress((isSlot && draft[key]?.assetId) || extraAssetId(key));
        };
        const urls = layoutOf(draft).map(({ key }) => addressOf(key));
        return poseRequest(this.options.businessMode, draft, id, { urls });
      },
      draft.garments.map(({ assetId }) => poolAddress(assetId)),
    );
    return numberedPictures(
      draft.garments.map(({ assetId: id, count }) => ({ id, count })),
      keys,
    );
  }

  protected tasks(): GenerationTask[] {
    const { businessMode } = this.options;
    return poseGenerationTasks(pageTasks('pose_generation', businessMode), businessMode).tasks;
  }

  protected saveDraft(): void {
    savePoseGenerationDraft(this.options.businessMode, this.state.draft);
  }

  /** Pictures that were never sent, and in whose place an order of these comes, whatever its settings. */
  private unsubmittedFor(pictures: readonly BatchPicture[]): string[] {
    const model = this.state.draft.model?.assetId;
    const places = new Set(pictures.map(({ garmentId, number }) => `${model} ${garmentId}#${number}`));
    return this.unsubmitted().flatMap(({ details = {} }) => {
      const { poseModelAssetId, poseGarmentAssetId, poseGarmentOutputNumber } = details;
      const place = `${poseModelAssetId} ${poseGarmentAssetId}#${poseGarmentOutputNumber}`;
      return (places.has(place) && details.pictureKey) || [];
    });
  }

  private editDraft(change: (draft: PoseGenerationDraft) => PoseGenerationDraft): void {
    this.edit(({ draft }) => ({ draft: change(draft) }));
  }

  /** Steps that pass by themselves are only shown. */
  private say = (text: string): void => this.set({ message: { text, tone: 'working', isAnnounced: true } });

  private roundPlace(): RoundPlace {
    const { businessMode } = this.options;
    const { draft } = this.state;
    return roundPlaceOf(businessMode, draft, () => {
      return recentCyclePoseKeys(this.tasks(), draft.pool);
    });
  }

  private placed(kind: MaterialKind, added: readonly LocalAssetItem[]): Partial<PoseGenerationState> {
    if (added.length === 0 || added.some((asset) => asset.kind !== 'image' || !asset.id))
      throw new UserRefusal('请选择图片素材');
    const { draft, assets } = this.state;
    const items = added.map(({ id, name, originalFileName }) => ({
      assetId: id,
      name: name || originalFileName,
    }));
    return {
      draft: placeMaterial(draft, kind, items),
      assets: new Map([...assets, ...added.map((asset) => [asset.id, asset] as const)]),
    };
  }
}
