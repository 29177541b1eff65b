import type { PricedOrder } from '../../forms/price/usePrice';
import { leftOutNote, type OrderPlan, picturesFor } from '../../tasks/generation-v2/planOrder';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { ANY_FILE, fileAddress, fileAddresses, requestKey } from '../../tasks/records/requestKey';
import { repeatingOf } from '../../tasks/records/requestStage';
import {
  type PackageProductItem,
  packageSkuQuantities,
  productDisplayName,
  selectedSteps,
} from './PackageForm';
import { type PackageSettings, packageRequest } from './packageRequests';
import { PACKAGE_STEP_ORDER, PACKAGE_UNDER_WAY, type PackageStep, packageOutputCount } from './packageSteps';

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

/**
 * Returns the function that lists the pictures of a product, by step. It keeps those of a product that hasn't changed:
 * a form can have hundreds, and each key takes a request.
 */
export function createPictureList(settings: Omit<PackageSettings, 'products'>) {
  const order = { ...settings, products: [] };
  const references = fileAddresses(order.sku_images.referenceFiles);
  const known = new WeakMap<PackageProductItem, PackagePicture[]>();

  function keyOf(picture: Omit<PackagePicture, 'key'>): string {
    const { step, name, item } = picture;
    const { name: fileName, size, type, lastModified } = item.file;
    // The request of an SKU picture doesn't name the product.
    const photo = step === 'sku_images' ? `${fileName}\n${name}` : fileName;
    const product = fileAddress({ name: photo, size, type, lastModified });
    return requestKey((id) => packageRequest(order, picture, id, { product, references }));
  }

  function make(item: PackageProductItem, place: number): PackagePicture[] {
    const product = { item, place, name: productDisplayName(item) };
    return selectedSteps(order)
      .flatMap((step): Omit<PackagePicture, 'key'>[] =>
        step === 'sku_images'
          ? packageSkuQuantities(order).map((quantity) => ({ ...product, step, quantity }))
          : [{ ...product, step }],
      )
      .map((picture) => ({ ...picture, key: keyOf(picture) }));
  }
  return (item: PackageProductItem, index: number): PackagePicture[] => {
    const earlier = known.get(item);
    const pictures = earlier?.[0]?.place === index + 1 ? earlier : make(item, index + 1);
    known.set(item, pictures);
    return pictures;
  };
}

/** The requests of the next press. Those of a step cost the same. */
export function packageOrders(settings: PackageSettings, { pictures, plan }: PackagePlan): PricedOrder[] {
  const steps = new Map(pictures.map(({ key, step }) => [key, step]));
  return PACKAGE_STEP_ORDER.map((step) => ({
    make: (id) =>
      packageRequest(settings, { step, name: '商品' }, id, { product: ANY_FILE, references: [] }).payload,
    count: plan.asked.filter((key) => steps.get(key) === step).length,
  }));
}

/** Whether a product has got another name since its pictures were made. The next press makes them for a new product. */
function hasRenamed(pictures: readonly PackagePicture[], records: readonly GenerationTask[]): boolean {
  const madeNames = new Map<string, string[]>();
  for (const task of records) {
    const { packageProductId: id = '', packageProductName: name = '' } = task.details ?? {};
    if (repeatingOf(task) !== 'anew') madeNames.set(id, [...(madeNames.get(id) ?? []), name]);
  }
  return pictures.some(({ item, name }) => madeNames.get(item.id)?.includes(name) === false);
}

/** What the page says about its next press. */
export function nextPackagePress({ pictures, plan }: PackagePlan, records: readonly GenerationTask[]) {
  const filesOf = (chosen: readonly PackagePicture[]) =>
    chosen.reduce((sum, { step }) => sum + packageOutputCount(step), 0);
  const keys = pictures.map(({ key }) => key);
  // An empty form has no pictures, and continues those that a restart has left.
  const fileCount = plan.left.reduce(
    (sum, { outputCount }) => sum + Number(outputCount),
    filesOf(picturesFor(plan.isUnderWay ? keys : plan.asked, pictures, keys)),
  );
  const others = filesOf(pictures) - fileCount;
  const leftOut =
    others > 0 && !plan.isUnderWay && !plan.isAnew ? leftOutNote(fileCount, others, '个文件') : plan.note;
  const renamed = hasRenamed(pictures, records) ? '改过名的商品会作为新商品生成并扣点' : '';
  return {
    fileCount,
    isContinued: plan.isContinued,
    obstacle: plan.isUnderWay ? plan.note || PACKAGE_UNDER_WAY : '',
    note: [leftOut, renamed].filter(Boolean).join('；'),
  };
}
