import {
  type PackageOrder,
  type PackageProductItem,
  packageSkuQuantities,
  productDisplayName,
  selectedSteps,
} from './PackageForm';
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
  const settings =
    step === 'sku_images'
      ? { ...sku, presets: [quantity], custom: '', referenceFiles: sku.referenceFiles.map(fileFacts) }
      : order[step];
  const product = { name: productDisplayName(item), ...fileFacts(item.file) };
  return packageDraftFingerprint([order.businessMode, order.engine, step, settings, product]);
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

/** Length, FNV-1a and djb2 of the draft's JSON text, over UTF-16 code units. */
export function packageDraftFingerprint(draft: unknown): string {
  const text = JSON.stringify(draft);
  let fnv = 2166136261;
  let djb = 5381;
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    fnv = Math.imul(fnv ^ unit, 16777619);
    djb = Math.imul(djb, 33) ^ unit;
  }
  return `v1:${text.length}:${(fnv >>> 0).toString(16)}:${(djb >>> 0).toString(16)}`;
}
