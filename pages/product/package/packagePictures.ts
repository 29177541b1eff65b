import type { OrderPlan } from '../../tasks/generation-v2/planOrder';
import { fileAddress, requestKey } from '../../tasks/records/requestKey';
import {
  type PackageProductItem,
  packageSkuQuantities,
  productDisplayName,
  selectedSteps,
} from './PackageForm';
import { type PackageSettings, packageRequest } from './packageRequests';
import { PACKAGE_UNDER_WAY, type PackageStep, packageOutputCount } from './packageSteps';

/** One request of a package: a picture, or a grid of pictures that the client cuts. */
export interface PackagePicture {
  item: PackageProductItem;
  /** Of the product in the form, from 1. */
  place: number;
  name: string;
  step: PackageStep;
  /** Of an SKU picture. */
  quantity?: number;
  /** See `requestKey`. */
  key: string;
}

/** What the form shows as its next press. */
export interface PackagePlan {
  pictures: readonly PackagePicture[];
  plan: OrderPlan;
}

/** Everything that the form asks for, by product and step. */
export function packagePictures(order: PackageSettings): PackagePicture[] {
  const references = order.sku_images.referenceFiles.map(fileAddress);
  return order.products.flatMap((item, index) => {
    const product = { item, place: index + 1, name: productDisplayName(item) };
    const urls = { product: fileAddress(item.file), references };
    return selectedSteps(order)
      .flatMap((step): Omit<PackagePicture, 'key'>[] =>
        step === 'sku_images'
          ? packageSkuQuantities(order).map((quantity) => ({ ...product, step, quantity }))
          : [{ ...product, step }],
      )
      .map((picture) => ({
        ...picture,
        key: requestKey((id) => packageRequest(order, picture, id, urls)),
      }));
  });
}

/** What the page says about its next press. */
export function nextPackagePress({ pictures, plan }: PackagePlan) {
  const filesOf = (chosen: readonly PackagePicture[]) =>
    chosen.reduce((sum, { step }) => sum + packageOutputCount(step), 0);
  const asked = pictures.filter(({ key }) => plan.isUnderWay || plan.asked.includes(key));
  const fileCount = filesOf(asked);
  const others = filesOf(pictures) - fileCount;
  return {
    fileCount,
    isContinued: plan.isContinued,
    obstacle: plan.isUnderWay ? PACKAGE_UNDER_WAY : '',
    note:
      others > 0 && !plan.isUnderWay
        ? `本次只生成 ${fileCount} 个文件，其余 ${others} 个不重复生成`
        : plan.note,
  };
}
