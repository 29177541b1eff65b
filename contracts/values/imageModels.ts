import { UserRefusal } from '../errors/customerMessage';
import { contentFieldText } from './fieldText';

/** Which image models there are, what they are called, and which tiers, ratios and pixel sizes each accepts. */

export type ImageModelId =
  | 'image_nanoBanana2'
  | 'image_nanoBanana2_1'
  | 'image_gpt'
  | 'image_gpt_2_5'
  | 'image_vessa2_5'
  | 'image_vessa3_1';

export interface ImageModelOption {
  id: ImageModelId;
  value: ImageModelId;
  label: string;
}

interface NotedImageModelOption {
  label: string;
  note: string;
  value: ImageModelId;
}

export interface ValueOption {
  value: string;
  label: string;
}

export interface ImageModelSelection {
  model: ImageModelId;
  ratio: string;
  resolution: string;
}

type ImageModelSelectionCheck =
  ({ ok: true; aspectRatio: string } & ImageModelSelection) | { ok: false; error: string };

const modelOption = (id: ImageModelId, label: string): ImageModelOption => ({ id, value: id, label });

const vessa20 = modelOption('image_nanoBanana2', 'Vessa2.0');
const vessa30 = modelOption('image_gpt', 'Vessa3.0');
const vessa35 = modelOption('image_gpt_2_5', 'Vessa 3.5（支持 4K）');
export const imageModelOptions: readonly ImageModelOption[] = [vessa20, vessa30, vessa35];

// Offered only by the workspaces that add them to their own picker.
export const vessa21ImageModelOption = modelOption('image_nanoBanana2_1', 'Vessa2.1');
export const vessa25ImageModelOption = modelOption('image_vessa2_5', 'Vessa2.5');
export const vessa31ImageModelOption = modelOption('image_vessa3_1', 'Vessa3.1');

/** The models of ordinary image generation, as a picker lists them: by name, in the order of Chinese dictionaries. */
export const ordinaryImageModelOptions: readonly ImageModelOption[] = [
  vessa35,
  vessa20,
  vessa21ImageModelOption,
  vessa25ImageModelOption,
  vessa30,
];

export const baseImageModelOptions: readonly NotedImageModelOption[] = [
  { label: 'Vessa2.0', note: '速度较快', value: 'image_nanoBanana2' },
  { label: 'Vessa3.0', note: '质量优先', value: 'image_gpt' },
];
export const productImageModelOptions = baseImageModelOptions.slice(0, 1);

/** The pixel sizes of `image_gpt_2_5`: fixed by the model, not computed from the ratio. */
const GPT25_SIZES: readonly (readonly [ratio: string, ...sizes: string[]])[] = [
  ['1:1', '1024x1024', '2048x2048', '2880x2880'],
  ['16:9', '1280x720', '2048x1152', '3840x2160'],
  ['9:16', '720x1280', '1152x2048', '2160x3840'],
  ['4:3', '1152x864', '2304x1728', '3264x2448'],
  ['3:4', '864x1152', '1728x2304', '2448x3264'],
  ['3:2', '1536x1024', '2048x1360', '3504x2336'],
  ['2:3', '1024x1536', '1360x2048', '2336x3504'],
  ['5:4', '1120x896', '2240x1792', '3200x2560'],
  ['4:5', '896x1120', '1792x2240', '2560x3200'],
  ['21:9', '1456x624', '2912x1248', '3840x1648'],
  ['9:21', '624x1456', '1248x2912', '1648x3840'],
  ['1:3', '688x2048'],
  ['3:1', '2048x688'],
  ['2:1', '1536x768', '3072x1536', '3840x1920'],
  ['1:2', '768x1536', '1536x3072', '1920x3840'],
];

const gpt25SizesOfColumn = (column: number): Readonly<Record<string, string>> =>
  Object.fromEntries(
    GPT25_SIZES.flatMap(([ratio, ...sizes]) => (sizes[column] ? [[ratio, sizes[column]]] : [])),
  );

export const gpt25ResolutionAspectRatioSizes = {
  '1K': gpt25SizesOfColumn(0),
  '2K': gpt25SizesOfColumn(1),
  '4K': gpt25SizesOfColumn(2),
} as const;

const gpt25Tiers: ReadonlyMap<unknown, ReadonlyMap<string, string>> = new Map(
  Object.entries(gpt25ResolutionAspectRatioSizes).map(([tier, sizes]) => [
    tier,
    new Map(Object.entries(sizes)),
  ]),
);

/** The sizes of a tier by ratio; none for a text that names no tier. */
const gpt25SizesOfTier = (tier: unknown): ReadonlyMap<string, string> => gpt25Tiers.get(tier) ?? new Map();

const NANO_RATIOS = [
  ...['auto', '1:1', '16:9', '9:16', '4:3', '3:4', '3:2', '2:3'],
  ...['5:4', '4:5', '21:9', '1:4', '1:8', '4:1', '8:1'],
];

export const vessa21RatioOptions: readonly string[] = NANO_RATIOS.filter((ratio) => ratio !== 'auto');
export const vessa25RatioOptions: readonly string[] = ['1:1', '16:9', '9:16', '4:3', '3:4', '3:2', '2:3'];

const ratiosByModel: Readonly<Record<ImageModelId, readonly string[]>> = {
  image_nanoBanana2: NANO_RATIOS,
  image_nanoBanana2_1: NANO_RATIOS,
  image_vessa2_5: vessa25RatioOptions,
  image_gpt: [
    ...['auto', '1:1', '3:2', '2:3', '16:9', '9:16', '4:3', '3:4'],
    ...['21:9', '9:21', '1:3', '3:1', '2:1', '1:2'],
  ],
  image_vessa3_1: GPT25_SIZES.map(([ratio]) => ratio),
  image_gpt_2_5: GPT25_SIZES.map(([ratio]) => ratio),
};

const MODEL_ALIASES: ReadonlyMap<string, ImageModelId> = new Map([
  ['image_nanobanana2_1', 'image_nanoBanana2_1'],
  ['image_vessa2_5', 'image_vessa2_5'],
  ['image_vessa3_1', 'image_vessa3_1'],
  ['image_gpt_2_5', 'image_gpt_2_5'],
  ['image_gpt', 'image_gpt'],
  ['image_gpt_fast', 'image_gpt'],
  ['gpt-image-2', 'image_gpt'],
  ['gpt2.0', 'image_gpt'],
  ['gpt2', 'image_gpt'],
  ['image_nanobanana2', 'image_nanoBanana2'],
  ['image_nanobanana', 'image_nanoBanana2'],
  ['nanobanana', 'image_nanoBanana2'],
  ['nano', 'image_nanoBanana2'],
]);

/** Names that only stored tasks and the service's history still use: shown, never sent. */
const OLD_LABELS: ReadonlyMap<string, string> = new Map([
  ['nanobanana', 'Vessa2.0'],
  ['gpt-image-2', 'Vessa3.0'],
  ['gpt2.0', 'Vessa3.0'],
  ['gpt-image-2.5', 'Vessa3.5'],
  ['gpt2.5', 'Vessa3.5'],
]);

/** The model id that a value means, in any letter case; an empty text for an unsupported model. */
export function normalizeImageModel(value: unknown): ImageModelId | '' {
  return MODEL_ALIASES.get(contentFieldText(value).toLowerCase()) ?? '';
}

export function imageModelDisplayName(value: unknown): string {
  const single = [vessa21ImageModelOption, vessa25ImageModelOption, vessa31ImageModelOption];
  const model = normalizeImageModel(value);
  const option =
    single.find((entry) => entry.value === value) ?? imageModelOptions.find((entry) => entry.value === model);
  if (option) return option.label;
  const text = typeof value === 'string' ? value : contentFieldText(value);
  return OLD_LABELS.get(text.replace(/\s+/g, '').toLowerCase()) ?? text;
}

export function imageModelResolutionOptions(value: unknown): ValueOption[] {
  const model = normalizeImageModel(value);
  if (model === '') return [];
  if (model === 'image_gpt') return [{ value: '1K', label: '标准尺寸' }];
  const quality = { '1K': '标准版（1K）', '2K': '高质量（2K）', '4K': '高质量（4K）' };
  return (['1K', '2K', '4K'] as const).map((tier) => ({
    value: tier,
    label: model === 'image_vessa3_1' ? quality[tier] : tier,
  }));
}

export function imageModelRatioOptions(value: unknown, resolution: unknown = '1K'): ValueOption[] {
  const model = normalizeImageModel(value);
  if (model === '') return [];
  let ratios = ratiosByModel[model];
  if (model === 'image_gpt_2_5') ratios = [...gpt25SizesOfTier(resolution).keys()];
  if (model === 'image_vessa3_1' && resolution === '2K') {
    ratios = ratios.filter((ratio) => ratio !== '1:3' && ratio !== '3:1');
  }
  return ratios.map((ratio) => ({ value: ratio, label: ratio === 'auto' ? '自动' : ratio }));
}

/** What a request names for a ratio: the pixel size for `image_gpt_2_5`, the ratio itself for other models. */
export function imageModelAspectRatio(value: unknown, ratio: string, resolution: unknown = '1K'): string {
  const model = normalizeImageModel(value);
  if (model === '' || !ratiosByModel[model].includes(ratio)) return '';
  return model === 'image_gpt_2_5' ? (gpt25SizesOfTier(resolution).get(ratio) ?? '') : ratio;
}

export function validateGpt25PixelSize(value: unknown, resolution: unknown = '1K'): value is string {
  return [...gpt25SizesOfTier(resolution).values()].some((size) => size === value);
}

const offers = (options: readonly ValueOption[], value: unknown): value is string =>
  options.some((option) => option.value === value);

const UNSUPPORTED_MODEL = '请选择支持的图片模型';

/**
 * A selection that fits the model, keeping what it offers. Only for a user who switches the model in a form:
 * submitting never changes what was chosen.
 */
export function normalizeImageModelSelection(
  value: unknown,
  input: { ratio?: unknown; resolution?: unknown } = {},
): ImageModelSelection {
  const model = normalizeImageModel(value);
  if (model === '') throw new UserRefusal(UNSUPPORTED_MODEL);
  const preferred = model === 'image_vessa2_5' ? '2K' : '1K';
  const resolution = offers(imageModelResolutionOptions(model), input.resolution)
    ? input.resolution
    : preferred;
  const ratio = offers(imageModelRatioOptions(model, resolution), input.ratio) ? input.ratio : '1:1';
  return { model, ratio, resolution };
}

export function validateImageModelSelection(
  value: unknown,
  { ratio, resolution }: { ratio?: unknown; resolution?: unknown } = {},
): ImageModelSelectionCheck {
  const model = normalizeImageModel(value);
  if (model === '') return { ok: false, error: UNSUPPORTED_MODEL };
  if (!offers(imageModelResolutionOptions(model), resolution)) {
    return { ok: false, error: '当前模型不支持所选分辨率，请重新选择' };
  }
  if (!offers(imageModelRatioOptions(model, resolution), ratio)) {
    return { ok: false, error: '当前分辨率不支持所选图片比例，请重新选择' };
  }
  return { ok: true, model, ratio, resolution, aspectRatio: imageModelAspectRatio(model, ratio, resolution) };
}

/** @public */
export function validateVessa25Selection(ratio: unknown, resolution: unknown): ImageModelSelectionCheck {
  return validateImageModelSelection('image_vessa2_5', { ratio, resolution });
}

/** The same check for callers that stop at a wrong selection: it throws its message. */
export function validateOrdinaryModelSelection(model: unknown, resolution: unknown, ratio: unknown) {
  const selection = validateImageModelSelection(model, { ratio, resolution });
  if (!selection.ok) throw new UserRefusal(selection.error);
  return selection;
}

export function isOrdinaryImageModel(value: unknown): value is ImageModelId {
  return ordinaryImageModelOptions.some((option) => option.value === value);
}

/** The model for a stored draft, which may name a retired one. */
export function selectableImageModelFromDraft(value: unknown): ImageModelId {
  return normalizeImageModel(value) || 'image_gpt';
}

/** `image_gpt_fast` is a choice in old drafts that the service knows as `image_gpt`. */
export function apiImageModel(model: string): string {
  return model === 'image_gpt_fast' ? 'image_gpt' : model;
}

export function defaultImageModelForPage(page: string): ImageModelId {
  return page === 'product' ? 'image_nanoBanana2' : 'image_gpt';
}

export function imageModelOptionsForPage(page: string): readonly NotedImageModelOption[] {
  return page === 'product' ? productImageModelOptions : baseImageModelOptions;
}

export function productRatiosForModel(model: string): readonly string[] {
  if (model === 'image_nanoBanana2_1') return vessa21RatioOptions;
  return model === 'image_vessa2_5' ? vessa25RatioOptions : ['1:1', '3:4', '9:16'];
}

/**
 * The ratio when the product and poster pages offer it for the model, else the square.
 * @public
 */
export const productRatioForModel = (model: string, ratio: string): string =>
  productRatiosForModel(model).includes(ratio) ? ratio : '1:1';

export function generationModelForPage(page: string, imageModel: string, videoModel: string): string {
  if (page === 'video') return videoModel;
  if (page !== 'product') return apiImageModel(imageModel);
  return ['image_vessa2_5', 'image_nanoBanana2_1'].includes(imageModel) ? imageModel : 'image_nanoBanana2';
}
