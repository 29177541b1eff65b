import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { localIsoWithOffset } from '../../../contracts/values/stamps';
import { resultUrlsFromResponse } from '../../api/taskReply';
import { randomUuid } from '../../base/requestIds';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { surroundings } from '../../base/surroundings';
import { capabilityTier } from '../../forms/capabilityOptions';
import { isUnsent, type PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import type { PrepareResult } from '../../tasks/generation-v2/settleImageRequest';
import { unansweredImageRequests } from '../../tasks/generation-v2/unansweredImageRequests';
import type { GenerationRunner } from '../../tasks/generation-v2/useGenerationV2Workflow';
import { pageTasks } from '../../tasks/records/generationTaskStore';
import { whileOrdered } from '../../tasks/records/orderedPictures';
import { repeatsUnanswered } from '../../tasks/records/unansweredRequests';
import { sliceMotherImage } from '../../tasks/saving/sliceResults';
import type { SkuImageApi } from '../sku/skuImageRequest';
import { isSamePackageBatchPending } from './isSamePackageBatchPending';
import { type PackageOrder, packageSkuQuantities, productDisplayName, selectedSteps } from './PackageForm';
import {
  packageDraft,
  packageDraftFingerprint,
  packagePictureKeys,
  packageStepKey,
} from './packageDraftFingerprint';
import { packageFolderBaseName } from './packageFiles';
import {
  isPackageQuoteSetComplete,
  packageWorkflow,
  readPackageJournals,
  storePackageChildren,
} from './packageJournals';
import { uploadPackageProductImage } from './packageRequests';
import { PACKAGE_STEP_LABELS, PACKAGE_STEP_ORDER, PACKAGE_UNDER_WAY, type PackageStep } from './packageSteps';
import { buildPackageChildTasks, isOfStep, type PackageBatch } from './packageTasks';

export type PackageRunners = Readonly<Record<PackageStep, GenerationRunner>>;

interface PackageContext {
  api: SkuImageApi;
  runners: PackageRunners;
  /** Throws once the account or the form has changed. */
  assertCurrent(): void;
  /** Everything is priced, and is about to be sent. */
  onPriced(): void;
}

function packageRefusal(order: PackageOrder, runners: PackageRunners): string {
  const steps = selectedSteps(order);
  if (steps.length === 0 || steps.some((step) => !runners[step].capability.available)) {
    return '所选素材的服务端能力尚未开放';
  }
  if (order.products.length === 0) return '请先选择商品和生成内容';
  for (const step of steps) {
    const { resolution, ratio } = order[step];
    const tier = capabilityTier(runners[step].capability, resolution);
    const label = PACKAGE_STEP_LABELS[step];
    if (!tier || tier.disabled) return `${label}：${tier?.disabledReason || '所选分辨率尚未开放'}`;
    if (!tier.aspectRatioSizes[ratio]) return `${label}：当前档位不支持 ${ratio}，请重新选择比例`;
  }
  if (!order.outputRoot.trim()) return '请先在客户端选择可用保存目录';
  const { enabled, hasCustom, custom } = order.sku_images;
  const isCustomWrong = hasCustom && !Number.isInteger(Number(custom));
  return enabled && (isCustomWrong || packageSkuQuantities(order).length === 0)
    ? 'SKU 数量必须为 1–12 的整数'
    : '';
}

/** Makes the folders and uploads the photos. */
async function prepareBatch(
  { api, assertCurrent }: PackageContext,
  order: PackageOrder,
): Promise<PackageBatch> {
  const batchId = randomUuid();
  const time = new Date(surroundings.now());
  const products = await runWithConcurrency(
    order.products,
    async (item, index) => {
      const name = productDisplayName(item);
      const folderName = packageFolderBaseName(name, time, `_${batchId.slice(0, 8)}_${index + 1}`);
      const { outputDir } = await orvanta.productPackagePrepareDirectory({
        parentDir: order.outputRoot,
        folderName,
      });
      assertCurrent();
      if (!outputDir) throw new UserRefusal('商品保存目录准备失败，尚未提交生成');
      return { id: item.id, name, outputDir, url: await uploadPackageProductImage(api, item.file) };
    },
    { assertCurrent },
  );
  const { enabled, referenceFiles } = order.sku_images;
  const upload = (file: File) => uploadPackageProductImage(api, file);
  const skuReferenceUrls = await runWithConcurrency(enabled ? referenceFiles : [], upload, { assertCurrent });
  return { batchId, createdAt: localIsoWithOffset(time), products, skuReferenceUrls };
}

/** Nothing is sent unless every request of every step has been priced. */
async function quoteAndConfirmPackage(
  context: PackageContext,
  order: PackageOrder,
  children: PendingImageRequest[],
) {
  const { runners, assertCurrent } = context;
  const steps = selectedSteps(order).filter((step) => children.some(isOfStep(step)));
  const reviews = await Promise.all(
    steps.map((step) => {
      const ids = children.filter(isOfStep(step)).map(({ id }) => id);
      return runners[step].recoverPending(ids, { quoteOnly: true });
    }),
  );
  assertCurrent();
  if (!reviews.every(Boolean)) throw new UserRefusal('整包费用核算未全部通过，尚未提交生成');
  const quoted = reviews.flatMap((review) => review?.tasks ?? []);
  if (!isPackageQuoteSetComplete(quoted, readPackageJournals(order.businessMode))) {
    throw new UserRefusal('原商品子任务或费用记录不完整，尚未提交生成');
  }
  context.onPriced();
  await Promise.all(steps.map((step) => runners[step].confirmQuote()));
}

function pictureKeyOf(order: PackageOrder, task: PendingImageRequest): string {
  const item = order.products.find(({ id }) => id === task.details?.packageProductId);
  const step = PACKAGE_STEP_ORDER.find((each) => isOfStep(each)(task));
  const quantity = Number(task.details?.skuQuantity) || undefined;
  return item && step ? packageStepKey(order, step, item, quantity) : '';
}

/**
 * Starts a Vessa 3.5 run, or continues the requests of the same order that a refused quote or a new price has left
 * unsent. From its end on, the four runners follow and save the requests.
 */
export async function beginPackageGeneration(context: PackageContext, order: PackageOrder): Promise<void> {
  const refusal = packageRefusal(order, context.runners);
  if (refusal) throw new UserRefusal(refusal);
  const packageDraftKey = packageDraftFingerprint(packageDraft(order));
  const journal = readPackageJournals(order.businessMode);
  const earlier = journal.filter(({ details }) => details?.packageDraftKey === packageDraftKey);
  const isPending =
    !earlier.every(isUnsent) ||
    isSamePackageBatchPending(order, journal, pageTasks('product_package', order.businessMode));
  const unanswered = PACKAGE_STEP_ORDER.flatMap((step) =>
    unansweredImageRequests(order.businessMode, packageWorkflow(step)),
  );
  if (isPending || repeatsUnanswered(packagePictureKeys(order), unanswered))
    throw new UserRefusal(PACKAGE_UNDER_WAY);
  await whileOrdered(['product_package', order.businessMode], packagePictureKeys(order), async () => {
    const children = earlier.length > 0 ? earlier : await makeChildren(context, order, packageDraftKey);
    await quoteAndConfirmPackage(context, order, children);
  });
}

async function makeChildren(
  context: PackageContext,
  order: PackageOrder,
  packageDraftKey: string,
): Promise<PendingImageRequest[]> {
  const batch = await prepareBatch(context, order);
  context.assertCurrent();
  const children = buildPackageChildTasks(order, batch).map((task) => ({
    ...task,
    details: { ...task.details, packageDraftKey, pictureKey: pictureKeyOf(order, task) },
  }));
  storePackageChildren(order.businessMode, children);
  return children;
}

const MAIN_GRIDS = [{ rows: 2, cols: 2 }];
const DETAIL_GRIDS = [2, 3].map((rows) => ({ rows, cols: 3 }));

export const preparePackageResult: PrepareResult = async (task, reply) => {
  if (task.regenerateRequest.submitMethod !== 'generation-v2')
    throw new UserRefusal('任务参数不完整，请联系支持');
  if (task.clientResultFlow === 'single_output') return resultUrlsFromResponse(reply).slice(0, 1);
  return sliceMotherImage(task, reply, {
    grids: task.regenerateRequest.payload.workspace === 'detail' ? DETAIL_GRIDS : MAIN_GRIDS,
    otherGrid: '原母图网格不完整，请保留原任务',
    missingTiles: `原母图尚未完整切成 ${task.outputCount} 张，请重新保存，不必重新生成`,
  });
};
