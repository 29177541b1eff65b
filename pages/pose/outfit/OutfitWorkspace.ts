import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { scopedStorageKey } from '../../base/accountScope';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { surroundings } from '../../base/surroundings';
import { writeVerified } from '../../base/writeVerified';
import type { LocalAssetItem } from '../../library/localAssets';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { pageTasks } from '../../tasks/records/generationTaskStore';
import { poolAddress, requestKeys } from '../../tasks/records/requestKey';
import { smallCopy } from '../../ui/smallCopy';
import { noMessage } from '../../ui/Tone';
import { type BatchPress, BatchWorkspace, type BatchWorkspaceOptions } from '../BatchWorkspace';
import { type BatchPicture, numberedPictures } from '../batchPictures';
import type { FaceBox } from '../detection/faceBoxes';
import { groupPosesBySignature, type OutfitPoseGroups } from '../detection/groupPosesBySignature';
import { mosaicFaces } from '../detection/mosaicFaces';
import { detectOutfitPoseSignature } from '../detection/outfitPoseDetection';
import type { PoseSignature } from '../detection/poseSignature';
import { assertImageFiles, importImageFile } from '../imageMaterials';
import { allocateOutfitPairs, assertAllocatable, OUTFIT_LIMIT } from './allocateOutfitPairs';
import { buildOutfitBatch, nextMaskRefusal, planMaskedUploads } from './buildOutfitBatch';
import { type OutfitSettings, outfitRequest } from './buildOutfitTaskDraft';
import { FaceMasker } from './FaceMasker';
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

const DRAFT_NOT_SAVED = '工作区草稿无法保存，请保留当前素材并检查本地存储；尚未提交生成';
const DETECTIONS_AT_ONCE = 2;

/** The outfit page's materials, settings and batches. */
export class OutfitWorkspace extends BatchWorkspace<OutfitState> {
  private readonly draftKey = scopedStorageKey(`orvx.outfit.workspace.v1:${this.options.businessMode}`);
  private readonly files = new MaterialFiles();
  private readonly masker = new FaceMasker(this.store, this.files);
  /** By base photo; null after a failed detection, which is not tried again. */
  private readonly signatures = new Map<string, PoseSignature | null>();

  constructor(options: BatchWorkspaceOptions) {
    super(options, 'outfit_batch', initialOutfitState);
    this.subscribe((state, before) => {
      const text = nextMaskRefusal(state, before);
      if (text !== undefined) this.set({ message: { ...before.message, text } });
    });
  }

  /** The page can't continue requests that an earlier run left unsent, so they are cancelled. */
  override async start(): Promise<void> {
    this.masker.start();
    await super.start();
    await this.cancelWhenIdle(this.runners.unsent().map(({ id }) => id));
  }

  override stop(): void {
    super.stop();
    this.masker.stop();
  }

  addFiles = (kind: MaterialKind, files: readonly File[]): Promise<void> =>
    this.add(kind, () => {
      if (files.length === 0 || files.length > OUTFIT_LIMIT) throw new UserRefusal('请选择 1–100 张图片');
      assertImageFiles(files);
      // Before any of them is copied into the library.
      assertRoomFor(this.state, kind, files.length);
      const importFile = (file: File) =>
        importImageFile(kind, file, '素材无法存入本地资产库', this.assertCurrent);
      return runWithConcurrency(files, importFile, { concurrency: 1 });
    });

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

  /** The unmasked base photo for the mask editor, which shows it up to 600 pixels wide. */
  originalBase = (id: string): Promise<Blob | undefined> =>
    this.attempt(async () => {
      const { face, models } = this.state;
      const photo = models.find((model) => model.id === id);
      if (!face || !photo) return undefined;
      this.assertEditable();
      const copy = await smallCopy(await this.files.read(photo.asset), 1200);
      return this.isCurrent() && face === this.state.face && models === this.state.models ? copy : undefined;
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

  /** Draws the base photos of what is asked for, uploads, and queues the batch. */
  startBatch = (outputDir: string, press: BatchPress = {}): Promise<void> =>
    this.runBatch(press, async (order) => {
      const { pictures } = order;
      await this.allocate(pictures);
      this.assertReadyToSend(outputDir);
      const { state } = this;
      const context = { ...this.options, outputDir, files: this.files, assertCurrent: this.assertCurrent };
      const plan = await planMaskedUploads(state, context);
      const build = () => buildOutfitBatch(state, plan, context, pictures);
      await this.runners
        .submit(state.settings.model, state.allocationBatchId, build, order)
        .finally(() => this.cancelRestOf(state));
    });

  protected order(): BatchPicture[] {
    const { garments, models, face, quantities, settings, manualBoxes } = this.state;
    const { businessMode } = this.options;
    // With a face, the boxes decide what leaves of a base photo.
    const photos = models.map(({ id }) => JSON.stringify([id, face && manualBoxes[id]]));
    const keys = requestKeys(
      (id, garment) =>
        outfitRequest({
          id,
          businessMode,
          settings,
          motionHint: '',
          garment,
          model: poolAddress(...photos),
          face: face ? poolAddress(face.id) : undefined,
        }),
      garments.map(({ id }) => poolAddress(id)),
    );
    return numberedPictures(
      garments.map(({ id }) => ({ id, count: quantities[id] ?? 0 })),
      keys,
    );
  }

  protected tasks(): GenerationTask[] {
    return pageTasks('outfit_batch', this.options.businessMode);
  }

  protected async restoreDraft(): Promise<OutfitChanges> {
    const text = surroundings.storage.getItem(this.draftKey);
    return text ? restoreOutfitDraft(text, (ids) => this.readMaterials(ids)) : {};
  }

  protected saveDraft(): void {
    writeVerified(this.draftKey, outfitDraftText(this.state), DRAFT_NOT_SAVED);
  }

  /** After a failed quote, a new price or a failed write, the rest of a batch would count as running for ever. */
  private cancelRestOf({ settings, allocationBatchId }: OutfitState): void {
    const rest = this.runners.unsent().filter((task) => task.generationBatchId === allocationBatchId);
    if (rest.length === 0) return;
    // The cancellation replaces the runner's message, which gives the reason.
    const { message } = this.runners.runnerOf(settings.model).getState();
    if (message.tone === 'error' || message.tone === 'warning') this.set({ message });
    void this.cancelWhenIdle(rest.map(({ id }) => id));
  }

  private async allocate(pictures: readonly BatchPicture[]): Promise<void> {
    assertAllocatable(this.state);
    const poseGroups = this.state.avoidDuplicatePoses ? await this.detectPoseGroups() : this.state.poseGroups;
    const { pairs, warnings } = allocateOutfitPairs({
      ...this.state,
      ...this.wantedPhotos(pictures),
      poseGroups,
    });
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

  /** How many base photos to draw for each garment, and those that its other pictures have. */
  private wantedPhotos(asked: readonly BatchPicture[]) {
    const { garments } = this.state;
    const keys = new Set(asked.map(({ key }) => key));
    const others = this.next().pictures.flatMap(({ task }) =>
      task && !keys.has(task.details?.pictureKey ?? '') ? task : [],
    );
    const photosOf = (garment: string) =>
      others.flatMap(({ details: { outfitGarmentId, outfitModelId } = {} }) =>
        outfitGarmentId === garment && outfitModelId ? outfitModelId : [],
      );
    const countOf = (garment: string) => asked.filter(({ garmentId }) => garmentId === garment).length;
    return {
      quantities: Object.fromEntries(garments.map(({ id }) => [id, countOf(id)])),
      kept: Object.fromEntries(garments.map(({ id }) => [id, photosOf(id)])),
    };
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
        this.set({ message: { text: '素材已保存在本地，准备生成时才上传', tone: 'neutral' } });
      });
    });
  }
}
