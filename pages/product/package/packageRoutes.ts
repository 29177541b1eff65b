import type { BatchRoutes } from '../../forms/batch/PictureBatch';
import { capabilityTier } from '../../forms/capabilityOptions';
import { newImageRequest } from '../../tasks/generation-v2/newImageRequest';
import type { SkuImageApi } from '../sku/skuImageRequest';
import type { PackageRunners } from './joinRunners';
import { type PackageOrder, packageSkuQuantities, selectedSteps } from './PackageForm';
import type { PackageProgress } from './PackageProgress';
import type { PackagePicture } from './packagePictures';
import { PACKAGE_STEP_LABELS } from './packageSteps';
import { runLegacyPackage } from './runLegacyPackage';
import { startPackages } from './startPackages';

/** Why Vessa 3.5 can't make the packages of the form; empty when it can. */
export function packageRefusal(order: PackageOrder, runners: PackageRunners): string {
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

/** How a press sends the pictures of its packages. */
export const packageRoutes = (
  api: SkuImageApi,
  order: PackageOrder,
  progress: PackageProgress,
): BatchRoutes<PackagePicture> => ({
  legacy: (pictures) => runLegacyPackage(api, order, pictures, progress),
  v2(pictures) {
    progress.begin();
    const press = startPackages(api, order, pictures);
    return Promise.all(
      press.requests.map(async (request) => {
        const task = press.task(request, await press.folderOf(request));
        return newImageRequest(task, await press.request(request), press.batchId);
      }),
    );
  },
});
