import { textFingerprint } from '../../base/textFingerprint';
import {
  type PackageOrder,
  type PackageProductItem,
  packageSkuQuantities,
  productDisplayName,
  selectedSteps,
} from './PackageForm';
import { packagePrompt } from './packageRequests';
import { PACKAGE_DETAIL_COUNT, type PackageStep } from './packageSteps';

const fileFacts = ({ name, size, lastModified, type }: File) => ({
  file: name,
  size,
  modified: lastModified,
  type,
});

/** Everything that decides the requests of a Vessa 3.5 run. Stored fingerprints depend on names and order. */
export function packageDraft(order: PackageOrder) {
  const { main_images: main, white_bg: white, detail_images: detail, sku_images: sku } = order;
  const ifEnabled = ({ enabled, resolution }: { enabled: boolean; resolution: string }, fields: object) =>
    enabled ? { resolution, ...fields } : null;
  return {
    businessMode: order.businessMode,
    outputRoot: order.outputRoot,
    steps: selectedSteps(order),
    products: order.products.map((item) => ({ name: productDisplayName(item), ...fileFacts(item.file) })),
    main: ifEnabled(main, {
      mainPromptMode: main.promptMode,
      mainProductHint: main.productHint,
      mainSellingPoints: main.sellingPoints,
      mainOutputRatio: main.ratio,
      mainCombinedPrompt: main.combinedPrompt,
      mainSchemePrompts: main.schemePrompts,
    }),
    white: ifEnabled(white, { whiteProductType: white.productType }),
    detail: ifEnabled(detail, {
      detailPromptMode: detail.promptMode,
      detailProductHint: detail.productHint,
      detailOutputRatio: detail.ratio,
      packageDetailCount: PACKAGE_DETAIL_COUNT,
      detailManualPrompts: detail.manualPrompts,
    }),
    sku: ifEnabled(sku, {
      effectiveSkuQuantities: packageSkuQuantities(order),
      skuTemplateId: sku.templateId,
      skuReferenceMode: sku.referenceMode,
      skuAspectRatio: sku.ratio,
      references: sku.referenceFiles.map(fileFacts),
    }),
  };
}

/** Equal for two requests for the same pictures. */
export function packageStepKey(
  order: PackageOrder,
  step: PackageStep,
  item: PackageProductItem,
  quantity?: number,
): string {
  const { sku_images: sku } = order;
  const { model, resolution, ratio } = order[step];
  // The form also holds what the request leaves out: the other engine's choice, and prompts of other modes.
  const settings = [order.engine === 'legacy' ? model : resolution, ratio];
  const content =
    step === 'sku_images'
      ? [quantity, sku.templateId, sku.referenceMode, sku.referenceFiles.map(fileFacts)]
      : packagePrompt(order, step, productDisplayName(item));
  return packageDraftFingerprint([
    order.businessMode,
    order.engine,
    step,
    settings,
    content,
    fileFacts(item.file),
  ]);
}

/** One for each request of the order. */
export const packagePictureKeys = (order: PackageOrder): string[] =>
  order.products.flatMap((item) =>
    selectedSteps(order).flatMap((step) =>
      step === 'sku_images'
        ? packageSkuQuantities(order).map((quantity) => packageStepKey(order, step, item, quantity))
        : packageStepKey(order, step, item),
    ),
  );

export const packageDraftFingerprint = (draft: unknown): string => textFingerprint(JSON.stringify(draft));
