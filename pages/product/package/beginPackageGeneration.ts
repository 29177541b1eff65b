import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { resultUrlsFromResponse } from '../../api/taskReply';
import { capabilityTier } from '../../forms/capabilityOptions';
import type { BuildRequests } from '../../tasks/generation-v2/chooseRequests';
import { newImageRequest } from '../../tasks/generation-v2/newImageRequest';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { picturesFor } from '../../tasks/generation-v2/planOrder';
import type { PrepareResult } from '../../tasks/generation-v2/settleImageRequest';
import type { GenerationRunner } from '../../tasks/generation-v2/useGenerationV2Workflow';
import { sliceMotherImage } from '../../tasks/saving/sliceResults';
import type { SkuImageApi } from '../sku/skuImageRequest';
import { type PackageOrder, packageSkuQuantities, selectedSteps } from './PackageForm';
import type { PackagePlan } from './packagePictures';
import { PACKAGE_STEP_LABELS, type PackageStep } from './packageSteps';
import { type NewPackageRequest, startPackages } from './startPackages';

export type PackageRunners = Readonly<Record<PackageStep, GenerationRunner>>;

interface PackageContext {
  api: SkuImageApi;
  runners: PackageRunners;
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

interface StepOrder {
  runner: GenerationRunner;
  quote(): ReturnType<GenerationRunner['beginQuote']>;
}

/** Prices the pictures of all steps, and sends them if every one has a price. */
async function quoteAndConfirm(orders: readonly StepOrder[], onPriced: () => void): Promise<void> {
  const reviews = await Promise.all(orders.map(({ quote }) => quote()));
  if (!reviews.every((review) => review?.failures.length === 0)) {
    throw new UserRefusal('整包费用核算未全部通过，尚未提交生成');
  }
  onPriced();
  await Promise.all(orders.map(({ runner }) => runner.confirmQuote()));
}

/** Sends what earlier presses have prepared, whatever is in the form. */
export function continuePackages(
  runners: PackageRunners,
  left: readonly PendingImageRequest[],
  onPriced: () => void,
): Promise<void> {
  const orders = Object.values(runners).flatMap((runner): StepOrder[] => {
    const ids = runner.pending.filter((entry) => left.includes(entry)).map(({ id }) => id);
    const quote = () => runner.recoverPending(ids, { quoteOnly: true });
    return ids.length > 0 ? [{ runner, quote }] : [];
  });
  return quoteAndConfirm(orders, onPriced);
}

/**
 * Orders pictures of Vessa 3.5: those of earlier presses that were never sent are continued. Nothing is sent unless
 * every picture has been priced. From then on the runners of the steps follow and save the requests.
 */
export async function beginPackageGeneration(
  { api, runners, onPriced }: PackageContext,
  order: PackageOrder,
  plan: PackagePlan,
): Promise<void> {
  const refusal = packageRefusal(order, runners);
  if (refusal) throw new UserRefusal(refusal);
  const press = startPackages(api, order, plan);

  async function prepare(request: NewPackageRequest): Promise<PendingImageRequest> {
    const task = press.task(request, await press.folderOf(request));
    return newImageRequest(task, await press.request(request), press.batchId);
  }
  const build: BuildRequests = (keys) =>
    Promise.all(press.requests.filter(({ key }) => keys.includes(key)).map(prepare));
  const keys = plan.pictures.map(({ key }) => key);
  const chosen = picturesFor(press.asked, plan.pictures, keys);
  const orders = selectedSteps(order).flatMap((step): StepOrder[] => {
    const runner = runners[step];
    const asked = chosen.filter((picture) => picture.step === step).map(({ key }) => key);
    return asked.length > 0
      ? [{ runner, quote: () => runner.beginQuote(build, { asked, quoteOnly: true }) }]
      : [];
  });
  await quoteAndConfirm(orders, onPriced);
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
