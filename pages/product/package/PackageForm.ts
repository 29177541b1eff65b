import type { BusinessMode } from '../../../contracts/values/businessMode';
import { fileBaseName } from '../../../contracts/values/safeFilePart';
import { randomUuid } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { effectiveSkuQuantities, SKU_RATIOS } from '../sku/skuPresets';
import { PACKAGE_DETAIL_COUNT, PACKAGE_STEP_ORDER, type PackageStep } from './packageSteps';

export interface PackageProductItem {
  readonly id: string;
  readonly file: File;
  readonly name: string;
}

export type PackageEngine = 'legacy' | 'image_gpt_2_5';

/** `model` is read by the legacy engine only, `resolution` by Vessa 3.5 only. */
const stepDefaults = { enabled: true, model: 'image_gpt', resolution: '1K', ratio: '1:1' };

export const emptyPackageForm = {
  engine: 'legacy' as PackageEngine,
  products: [] as readonly PackageProductItem[],
  main_images: {
    ...stepDefaults,
    promptMode: 'auto',
    productHint: '',
    sellingPoints: '',
    combinedPrompt: '',
    schemePrompts: ['', '', '', ''],
  },
  white_bg: { ...stepDefaults, productType: '' },
  detail_images: {
    ...stepDefaults,
    ratio: '3:4',
    promptMode: 'auto',
    productHint: '',
    manualPrompts: Array<string>(PACKAGE_DETAIL_COUNT).fill(''),
  },
  sku_images: {
    ...stepDefaults,
    enabled: false,
    presets: [1] as readonly number[],
    hasCustom: false,
    custom: '1',
    templateId: 'minimal_premium',
    referenceMode: 'auto',
    referenceFiles: [] as readonly File[],
  },
};

export type PackageForm = Readonly<typeof emptyPackageForm>;

/** One press of the start button. */
export interface PackageOrder extends PackageForm {
  readonly businessMode: BusinessMode;
  readonly outputRoot: string;
  readonly operator: string;
}

/** A pasted picture can lack its name or its type, and the upload needs both. */
function withNameAndType(file: File, index: number): File {
  if (file.name.trim() && file.type) return file;
  const type = file.type || 'image/png';
  const extension = /webp/.test(type) ? 'webp' : /jpe?g/.test(type) ? 'jpg' : 'png';
  const name = file.name.trim() || `pasted-image-${surroundings.now()}-${index + 1}.${extension}`;
  return new File([file], name, { type, lastModified: file.lastModified });
}

export const productItemsFromFiles = (files: readonly File[]): PackageProductItem[] =>
  files.map(withNameAndType).map((file) => ({ id: randomUuid(), file, name: fileBaseName(file.name) }));

export const productDisplayName = ({ name, file }: PackageProductItem): string =>
  name.trim() || fileBaseName(file.name);

export const productOrdinalLabel = (index: number): string =>
  `商品${'一二三四五六七八九十'[index] ?? index + 1}`;

export const selectedSteps = (form: PackageForm): PackageStep[] =>
  PACKAGE_STEP_ORDER.filter((step) => form[step].enabled);

export const packageSkuQuantities = ({ sku_images: sku }: PackageForm): number[] =>
  effectiveSkuQuantities(sku.hasCustom ? [...sku.presets, sku.custom] : sku.presets);

/** The first ratio of each step is its default. */
export const LEGACY_RATIOS: Readonly<Record<PackageStep, readonly string[]>> = {
  main_images: ['1:1', '3:4'],
  white_bg: ['1:1'],
  detail_images: ['3:4', '9:16'],
  sku_images: SKU_RATIOS,
};

/** Going back to the legacy engine resets the ratios that it doesn't offer. */
export function withEngine(form: PackageForm, engine: PackageEngine): PackageForm {
  const unsupported = PACKAGE_STEP_ORDER.filter(
    (step) => engine === 'legacy' && !LEGACY_RATIOS[step].includes(form[step].ratio),
  );
  const reset = unsupported.map((step) => [step, { ...form[step], ratio: LEGACY_RATIOS[step][0] }]);
  return { ...form, ...Object.fromEntries(reset), engine };
}
