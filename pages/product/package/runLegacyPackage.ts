import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { createLimiter } from '../../../contracts/values/createLimiter';
import { localIsoWithOffset } from '../../../contracts/values/stamps';
import { joinWindowsPath } from '../../api/outputFolders';
import { isoNow } from '../../base/isoNow';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { makeClientRequestId, randomUuid } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { submitLegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import { defaultTexts } from '../../tasks/legacy/legacyPageTexts';
import type { LegacyPageOutcome } from '../../tasks/legacy/settleLegacyTask';
import { pageTasks, storedTask } from '../../tasks/records/generationTaskStore';
import { whileOrdered } from '../../tasks/records/orderedPictures';
import { asRecorded } from '../../tasks/records/recordMessage';
import { repeatsUnanswered } from '../../tasks/records/unansweredRequests';
import type { MessageReason, Tone } from '../../ui/Tone';
import { createSharedUploads, type SharedUploads } from '../createSharedUploads';
import { runSkuImageTask, type SkuImageApi } from '../sku/skuImageRequest';
import { SKU_SIZE_TIER } from '../sku/skuPresets';
import {
  type PackageOrder,
  type PackageProductItem,
  packageSkuQuantities,
  productDisplayName,
  selectedSteps,
} from './PackageForm';
import type { PackageCell } from './PackageProductRow';
import { packagePictureKeys, packageStepKey } from './packageDraftFingerprint';
import {
  newPackageStep,
  type PackageStepRecord,
  packageFolderBaseName,
  packageStepResults,
  pointsSum,
  writePackageFiles,
} from './packageFiles';
import { legacyStepRequest, type PreparedProduct } from './packageRequests';
import {
  PACKAGE_STEP_FOLDERS,
  PACKAGE_STEP_LABELS,
  PACKAGE_UNDER_WAY,
  type PackageStep,
} from './packageSteps';
import { packageTask, skuChoiceOf } from './packageTasks';
import { type RequestEnd, waitForRecovery } from './waitForRecovery';

/** Where a run reports to. */
export interface LegacyPackageView {
  log(text: string, tone: Tone): void;
  showFolder(productId: string, folder: string): void;
  showCell(productId: string, step: PackageStep, cell: PackageCell): void;
}

interface LegacyRun {
  api: SkuImageApi;
  upload: SharedUploads;
  order: PackageOrder;
  view: LegacyPackageView;
  startedAt: number;
  isCurrent(): boolean;
}

const SHORT_NAMES = { main_images: 'main', white_bg: 'white', detail_images: 'detail' };

const SKU_MODELS = ['image_gpt', 'image_nanoBanana2', 'image_nanoBanana2_1'];

const localNow = (): string => localIsoWithOffset(new Date(surroundings.now()));

/** Sends the requests of one step. Each has a record, by which recovery finishes it after a lost reply or a restart. */
function submitStep(
  { api, upload, order, view }: LegacyRun,
  step: PackageStep,
  product: PreparedProduct,
  item: PackageProductItem,
) {
  const { businessMode } = order;
  const subDirs = [PACKAGE_STEP_FOLDERS[step]];
  const taskOf = (prefix: string, quantity?: number) => {
    const id = makeClientRequestId(`${businessMode}-${prefix}`);
    const task = packageTask(order, { id, step, product, quantity, createdAt: isoNow() });
    const pictureKey = packageStepKey(order, step, item, quantity);
    return { ...task, details: { ...task.details, pictureKey } };
  };
  if (step === 'sku_images') {
    const { model, referenceFiles } = order.sku_images;
    if (!SKU_MODELS.includes(model)) throw new UserRefusal('素材包 SKU 不支持所选模型');
    return packageSkuQuantities(order).map((quantity) => {
      const task = taskOf('sku-image', quantity);
      const { ended } = runSkuImageTask({
        ...skuChoiceOf(order, quantity),
        apiClient: api,
        upload,
        task,
        model,
        productFile: item.file,
        referenceFiles,
        baseName: `${businessMode}_package_sku_${quantity}件`,
        subDirs,
        onStage: (text) => view.log(text, 'working'),
      });
      return { id: task.id, ended };
    });
  }
  const task = taskOf(`package-${SHORT_NAMES[step]}`);
  const { submitMethod, payload } = legacyStepRequest(order, step, product, task.id);
  view.log(`正在提交${PACKAGE_STEP_LABELS[step]}任务`, 'working');
  const { ended } = submitLegacyPageRequest({
    api,
    task,
    submitMethod,
    files: { baseName: `${businessMode}_package_${SHORT_NAMES[step]}`, subDirs },
    prepare: () => payload,
    words: {
      noResultYet: '服务端未返回图片结果',
      saving(count) {
        view.log('服务端已返回结果，正在本地处理', 'working');
        return defaultTexts.saving(count);
      },
    },
  });
  return [{ id: task.id, ended }];
}

const skuFacts = (order: PackageOrder): Partial<PackageStepRecord> => ({
  sku_quantities: packageSkuQuantities(order),
  template_id: order.sku_images.templateId,
  reference_mode: order.sku_images.referenceMode,
  reference_image_count: order.sku_images.referenceFiles.length,
  aspect_ratio: order.sku_images.ratio,
  size_tier: SKU_SIZE_TIER,
});

const hasFailed = ({ step }: LegacyPageOutcome): boolean => step === 'failed' || step === 'unsaved';

/** The package of one product: its folder, its steps, and its two files, which follow every change of a step. */
class LegacyProductRun {
  readonly steps: PackageStepRecord[];
  private readonly context: LegacyRun;
  private readonly item: PackageProductItem;
  private readonly index: number;
  private readonly product: PreparedProduct;
  private readonly label: string;
  private readonly workflowId = randomUuid();
  /** An earlier write must not overtake a later one. */
  private readonly inTurn = createLimiter(1);

  constructor(context: LegacyRun, item: PackageProductItem, index: number) {
    this.context = context;
    this.item = item;
    this.index = index;
    this.label = `商品 ${index + 1}`;
    this.product = { id: item.id, name: productDisplayName(item), url: '', outputDir: '' };
    this.steps = selectedSteps(context.order).map(newPackageStep);
  }

  async run(): Promise<void> {
    const { order, isCurrent } = this.context;
    const pictureKeys = packagePictureKeys({ ...order, products: [this.item] });
    const isPrepared = await whileOrdered(['product_package', order.businessMode], pictureKeys, () =>
      this.prepare(),
    );
    // Nothing may be sent in the name of another account.
    if (!isPrepared || !isCurrent()) return;
    await Promise.all(this.steps.map((record) => this.runStep(record)));
    await this.writeIfPossible();
  }

  /** An unexpected error ends this product only. */
  abort(error: unknown): void {
    const message = failureMessage(error).text;
    for (const record of this.steps) Object.assign(record, { status: 'failed', error: message });
    this.context.view.log(`商品素材包任务异常：${message}`, 'error');
  }

  private async prepare(): Promise<boolean> {
    if (!(await this.prepareFolder())) return false;
    const isUploaded = await this.upload();
    await this.writeIfPossible();
    return isUploaded;
  }

  private async prepareFolder(): Promise<boolean> {
    const { order, view, startedAt } = this.context;
    // A second for each product keeps equal names apart.
    const folderName = packageFolderBaseName(this.product.name, new Date(startedAt + this.index * 1000));
    try {
      const reply = await orvanta.productPackagePrepareDirectory({ parentDir: order.outputRoot, folderName });
      this.product.outputDir = reply.outputDir;
      view.showFolder(this.item.id, reply.outputDir);
      return true;
    } catch (error) {
      view.showFolder(this.item.id, joinWindowsPath(order.outputRoot, folderName));
      this.fail(this.steps, '准备输出目录', asRecorded(failureMessage(error)));
      return false;
    }
  }

  private async upload(): Promise<boolean> {
    const { upload, order, view } = this.context;
    view.log(`${this.label}/${order.products.length}：${this.product.name} 正在上传商品图`, 'working');
    for (const record of this.steps) this.show(record, 'uploading', '正在上传商品图');
    try {
      this.product.url = await upload(this.item.file, 'product');
      return true;
    } catch (error) {
      this.fail(this.steps, '上传商品图', asRecorded(failureMessage(error)));
      return false;
    }
  }

  private async runStep(record: PackageStepRecord): Promise<void> {
    const { view } = this.context;
    const name = PACKAGE_STEP_LABELS[record.type];
    Object.assign(record, { status: 'running', started_at: localNow() });
    this.show(record, 'generating', '正在生成');
    void this.writeIfPossible();
    view.log(`${this.label}：正在执行${name}`, 'working');
    try {
      const requests = submitStep(this.context, record.type, this.product, this.item);
      const ends = await Promise.all(
        requests.map(async ({ id, ended }) => ({ id, outcome: await ended, task: storedTask(id) })),
      );
      await this.endStep(record, ends);
      if (ends.some(({ outcome }) => outcome.step === 'waiting')) void this.followRecovery(record, ends);
    } catch (error) {
      this.fail([record], name, asRecorded(failureMessage(error)));
      await this.writeIfPossible();
    }
  }

  /** Outlasts the run: the cell and the package files learn what the recovery has made of the step. */
  private async followRecovery(record: PackageStepRecord, waiting: readonly RequestEnd[]): Promise<void> {
    const { isCurrent, view } = this.context;
    const ends = await Promise.all(waiting.map((end) => waitForRecovery(end, isCurrent)));
    if (!isCurrent()) return;
    await this.endStep(record, ends);
    if (record.status === 'success')
      view.log(`${this.label}：${PACKAGE_STEP_LABELS[record.type]}已恢复并保存`, 'success');
  }

  /** Whatever the ends of its requests, their ids, files and points go into the step's record. */
  private async endStep(record: PackageStepRecord, ends: readonly RequestEnd[]): Promise<void> {
    const name = PACKAGE_STEP_LABELS[record.type];
    const tasks = ends.flatMap(({ task }) => task ?? []);
    const points = pointsSum(tasks.map(({ chargedPoints }) => chargedPoints || '0'));
    Object.assign(record, packageStepResults(tasks), { points_actual: points || null });
    const outcomes = ends.map(({ outcome }) => outcome);
    const open = outcomes.find((outcome) => outcome.step !== 'saved' && !hasFailed(outcome));
    const failure = outcomes.find(hasFailed);
    if (open) this.show(record, 'recovering', open.message);
    else if (failure) this.fail([record], name, failure);
    else
      await this.succeed(record).catch((error) =>
        this.fail([record], name, asRecorded(failureMessage(error))),
      );
    if (record.status !== 'success') await this.writeIfPossible();
  }

  /** Throws when the package files can't be written. */
  private async succeed(record: PackageStepRecord): Promise<void> {
    const ids = record.task_ids.join(', ');
    this.show(record, 'saving', ids ? `任务 ID ${ids}` : '正在保存本地文件');
    Object.assign(record, { status: 'success', finished_at: localNow() });
    if (record.type === 'sku_images') Object.assign(record, skuFacts(this.context.order));
    await this.write();
    this.show(record, 'done', record.files.length > 0 ? `已保存 ${record.files.length} 个文件` : '已完成');
  }

  private fail(
    records: readonly PackageStepRecord[],
    action: string,
    { message: error, reason }: Pick<LegacyPageOutcome, 'message' | 'reason'>,
  ): void {
    for (const record of records) {
      Object.assign(record, { status: 'failed', finished_at: localNow(), error });
      this.show(record, 'failed', error, reason);
    }
    this.context.view.log(`${this.label} ${action}失败：${error}`, 'error');
  }

  private show(
    { type }: PackageStepRecord,
    state: PackageCell['state'],
    detail: string,
    reason?: MessageReason,
  ): void {
    this.context.view.showCell(this.item.id, type, { state, detail, reason });
  }

  private write(): Promise<unknown> {
    const description = {
      workflowId: this.workflowId,
      productName: this.product.name,
      createdAt: localIsoWithOffset(new Date(this.context.startedAt)),
      outputDir: this.product.outputDir,
      productFileNames: [this.item.file.name],
    };
    return this.inTurn(() => writePackageFiles(description, this.steps));
  }

  private writeIfPossible(): Promise<unknown> {
    return this.write().catch(() => {});
  }
}

/** Runs all steps of all products at once, each with its own model. No failure stops another step. */
export async function runLegacyPackage(
  api: SkuImageApi,
  order: PackageOrder,
  openView: () => LegacyPackageView,
): Promise<void> {
  if (repeatsUnanswered(packagePictureKeys(order), pageTasks('product_package', order.businessMode)))
    throw new UserRefusal(PACKAGE_UNDER_WAY);
  const view = openView();
  const upload = createSharedUploads(api);
  const context = { api, upload, order, view, startedAt: surroundings.now(), isCurrent: makeScopeGuard() };
  const runs = order.products.map((item, index) => new LegacyProductRun(context, item, index));
  await Promise.all(runs.map((run) => run.run().catch((error) => run.abort(error))));

  const statuses = runs.flatMap(({ steps }) => steps.map(({ status }) => status));
  const failed = statuses.filter((status) => status === 'failed').length;
  const open = statuses.filter((status) => status === 'running' || status === 'pending').length;
  const notes = [
    failed > 0 && `${failed} 个任务失败，其余任务已继续执行`,
    open > 0 && `${open} 个任务正在恢复连接，结果会自动保存，请勿重复生成`,
  ].filter(Boolean);
  if (notes.length === 0) view.log('一键商品素材包已完成', 'success');
  else view.log(`素材包有 ${notes.join('；')}`, failed > 0 ? 'error' : 'warning');
}
