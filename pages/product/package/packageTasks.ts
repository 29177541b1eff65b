import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { imageModelDisplayName } from '../../../contracts/values/imageModels';
import { currentAccountScope } from '../../base/accountScope';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { buildSkuImageRequest } from '../sku/skuImageRequest';
import { type PackageOrder, packageSkuQuantities, selectedSteps } from './PackageForm';
import { type PreparedProduct, v2StepRequest } from './packageRequests';
import {
  PACKAGE_GRID_SIDES,
  PACKAGE_STEP_FOLDERS,
  type PackageStep,
  packageOutputCount,
} from './packageSteps';

interface PackageRequest {
  id: string;
  step: PackageStep;
  product: PreparedProduct;
  /** Of an SKU picture. */
  quantity?: number;
  createdAt: string;
}

/** The record of one request of either engine. */
export function packageTask(
  order: PackageOrder,
  { id, step, product, quantity, createdAt }: PackageRequest,
): GenerationTask {
  const { model, ratio } = order[step];
  return {
    id,
    businessMode: order.businessMode,
    page: 'product_package',
    workspace: '商品素材包',
    title: [product.name, PACKAGE_STEP_FOLDERS[step], ...(quantity ? [`${quantity} 件装`] : [])].join(' · '),
    outputCount: String(packageOutputCount(step)),
    status: '准备生成',
    progress: 0,
    operator: order.operator,
    outputDir: product.outputDir,
    selectedClientModel: model,
    clientResultFlow: PACKAGE_GRID_SIDES[step] ? 'collage_then_client_slice' : 'single_output',
    details: { 模型: imageModelDisplayName(model), 比例: ratio },
    createdAt,
    updatedAt: createdAt,
  };
}

export const skuChoiceOf = ({ sku_images: sku }: PackageOrder, skuQuantity: number) => ({
  skuQuantity,
  templateId: sku.templateId,
  referenceMode: sku.referenceMode,
  aspectRatio: sku.ratio,
});

export interface PackageBatch {
  batchId: string;
  createdAt: string;
  products: readonly PreparedProduct[];
  skuReferenceUrls: readonly string[];
}

function childTask(order: PackageOrder, batch: PackageBatch, request: PackageRequest): PendingImageRequest {
  const { id, step, product, quantity = 1 } = request;
  const { resolution, ratio } = order[step];
  const payload =
    step === 'sku_images'
      ? buildSkuImageRequest({
          ...skuChoiceOf(order, quantity),
          model: 'image_gpt_2_5',
          resolution,
          businessMode: order.businessMode,
          clientRequestId: id,
          productImageUrl: product.url,
          referenceImageUrls: batch.skuReferenceUrls,
        })
      : v2StepRequest(order, step, product, id);
  return {
    ...packageTask(order, request),
    storageAccountScope: currentAccountScope().accountScope,
    outputDir: `${product.outputDir.replace(/[\\/]$/, '')}/${PACKAGE_STEP_FOLDERS[step]}`,
    selectedClientModel: 'image_gpt_2_5',
    generationRoute: 'v2',
    generationBatchId: batch.batchId,
    generationSubmissionState: 'unconfirmed',
    resultIndex: 0,
    details: {
      model: 'Vessa3.5',
      resolution,
      ratio,
      比例: ratio,
      packageProductId: product.id,
      packageProductName: product.name,
      packageRootDir: product.outputDir,
      packageStep: step,
      packageCreatedAt: batch.createdAt,
      ...(step === 'sku_images' && { skuQuantity: String(quantity) }),
    },
    regenerateRequest: { submitMethod: 'generation-v2', payload },
  };
}

/** One Vessa 3.5 request for each product, step and SKU quantity. Each lists all requests of its product. */
export function buildPackageChildTasks(order: PackageOrder, batch: PackageBatch): PendingImageRequest[] {
  const { batchId, createdAt, products } = batch;
  const ids = new Set(products.map(({ id }) => id));
  if (ids.size < products.length || products.some(({ id, outputDir }) => !id || !outputDir.trim())) {
    throw new UserRefusal('商品目录或标识不完整');
  }
  if (order.sku_images.enabled && packageSkuQuantities(order).length === 0) {
    throw new UserRefusal('SKU 数量必须为 1–12 的不同整数');
  }
  return products.flatMap((product, index) => {
    const requests = selectedSteps(order).flatMap((step): PackageRequest[] => {
      const request = { id: `${batchId}-${index + 1}-${step}`, step, product, createdAt };
      if (step !== 'sku_images') return [request];
      return packageSkuQuantities(order).map((quantity) => ({
        ...request,
        id: `${request.id}-${quantity}`,
        quantity,
      }));
    });
    const packageTaskIds = JSON.stringify(requests.map(({ id }) => id));
    return requests
      .map((request) => childTask(order, batch, request))
      .map((task) => ({ ...task, details: { ...task.details, packageTaskIds } }));
  });
}

/** The ids that a record lists for its package; none when the list is unreadable or repeats one. */
export function packageMemberIds({ details }: GenerationTask): string[] {
  try {
    const ids: unknown = JSON.parse(details?.packageTaskIds ?? '[]');
    const isList = Array.isArray(ids) && ids.every((id) => typeof id === 'string');
    return isList && new Set(ids).size === ids.length ? ids : [];
  } catch {
    return [];
  }
}

export const isOfStep = (step: PackageStep) => (task: GenerationTask) => task.details?.packageStep === step;

/** The Vessa 3.5 records by package folder, in the order of their first appearance. */
export function groupByPackage(
  tasks: readonly GenerationTask[],
): [folder: string, tasks: GenerationTask[]][] {
  const groups = new Map<string, GenerationTask[]>();
  for (const task of tasks) {
    const folder = task.generationRoute === 'v2' && task.details?.packageRootDir;
    if (folder) groups.set(folder, [...(groups.get(folder) ?? []), task]);
  }
  return [...groups];
}
