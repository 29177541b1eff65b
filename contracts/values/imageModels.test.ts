/*
 * Pins the tables of image models through the functions that read them: which names mean a model,
 * how many ratios a tier leaves and what a request names for a ratio. A switch in a form repairs a
 * selection while submitting refuses it, so the two paths are checked apart.
 */
import { expect, test } from 'vitest';
import {
  generationModelForPage,
  imageModelAspectRatio,
  imageModelDisplayName,
  imageModelRatioOptions,
  normalizeImageModel,
  normalizeImageModelSelection,
  ordinaryImageModelOptions,
  productRatioForModel,
  selectableImageModelFromDraft,
  validateImageModelSelection,
  validateOrdinaryModelSelection,
} from './imageModels';

// `gpt2.5` and `Nano Banana` have a label but no alias: the label lookup drops inner spaces, the
// alias lookup does not. Their model is therefore empty, and a draft that names them falls back to
// `image_gpt`.
test.each([
  [' GPT-IMAGE-2 ', 'image_gpt', 'Vessa3.0'],
  ['image_gpt_fast', 'image_gpt', 'Vessa3.0'],
  ['image_gpt_2_5', 'image_gpt_2_5', 'Vessa 3.5（支持 4K）'],
  ['image_vessa2_5', 'image_vessa2_5', 'Vessa2.5'],
  ['gpt2.5', '', 'Vessa3.5'],
  ['Nano Banana', '', 'Vessa2.0'],
  ['Some Model', '', 'Some Model'],
  [undefined, '', ''],
])('%j means the model %j and is called %j', (value, model, name) => {
  expect(normalizeImageModel(value)).toBe(model);
  expect(imageModelDisplayName(value)).toBe(name);
  expect(selectableImageModelFromDraft(value)).toBe(model || 'image_gpt');
});

// Of the 15 rows of pixel sizes, 1:3 and 3:1 have a 1K size only, which leaves 13 at 2K.
// `constructor` finds nothing because the tiers are in a Map, which has no inherited keys.
test.each([
  ['image_gpt_2_5', '1K', 15],
  ['image_gpt_2_5', '2K', 13],
  ['image_gpt_2_5', '8K', 0],
  ['image_gpt_2_5', 'constructor', 0],
  ['image_vessa3_1', '2K', 13],
  ['image_vessa3_1', '4K', 15],
  ['image_vessa2_5', '4K', 7],
  ['image_gpt', '1K', 14],
  ['none', '1K', 0],
])('%s at %s has %i ratios', (model, tier, count) => {
  expect(imageModelRatioOptions(model, tier)).toHaveLength(count);
});

test('only one model names a ratio by its pixels', () => {
  expect(imageModelAspectRatio('image_gpt_2_5', '21:9', '4K')).toBe('3840x1648');
  expect(imageModelAspectRatio('image_gpt_2_5', '1:3', '2K')).toBe('');
  expect(imageModelAspectRatio('image_gpt_2_5', 'auto')).toBe('');
  expect(imageModelAspectRatio('image_gpt', 'auto')).toBe('auto');
});

test('switching the model keeps what it offers', () => {
  expect(normalizeImageModelSelection('image_vessa2_5')).toEqual({
    model: 'image_vessa2_5',
    ratio: '1:1',
    resolution: '2K',
  });
  // The tier is settled before the ratio: 2K is kept, and 1:3 then gives way to the square because
  // 2K has no size for it.
  const kept = normalizeImageModelSelection('image_gpt_2_5', { resolution: '2K', ratio: '1:3' });
  expect(kept).toEqual({ model: 'image_gpt_2_5', ratio: '1:1', resolution: '2K' });
  expect(() => normalizeImageModelSelection('none')).toThrow('请选择支持的图片模型');
});

// The model is checked first, then the tier, then the ratio, and the first failure gives the
// message. Values must match exactly, so `1k` and the number 1 are refused.
test.each([
  ['none', '1K', '1:1', '请选择支持的图片模型'],
  ['image_gpt', '2K', '1:1', '当前模型不支持所选分辨率，请重新选择'],
  ['image_gpt_2_5', '1k', '1:1', '当前模型不支持所选分辨率，请重新选择'],
  ['image_gpt_2_5', '4K', '1:3', '当前分辨率不支持所选图片比例，请重新选择'],
  ['image_gpt_2_5', '4K', 1, '当前分辨率不支持所选图片比例，请重新选择'],
])('submitting %s at %s with %s is refused', (model, resolution, ratio, error) => {
  expect(validateImageModelSelection(model, { resolution, ratio })).toEqual({ ok: false, error });
  expect(() => validateOrdinaryModelSelection(model, resolution, ratio)).toThrow(error);
});

test('what the pages offer and send', () => {
  expect(ordinaryImageModelOptions.map((option) => option.label)).toEqual([
    'Vessa 3.5（支持 4K）',
    'Vessa2.0',
    'Vessa2.1',
    'Vessa2.5',
    'Vessa3.0',
  ]);
  expect(productRatioForModel('image_nanoBanana2_1', '8:1')).toBe('8:1');
  expect(productRatioForModel('image_vessa2_5', '21:9')).toBe('1:1');
  expect(productRatioForModel('image_gpt', '16:9')).toBe('1:1');
  // The product page sends `image_nanoBanana2` for any image model other than `image_vessa2_5` and
  // `image_nanoBanana2_1`.
  expect(generationModelForPage('product', 'image_gpt', 'video_omni')).toBe('image_nanoBanana2');
  expect(generationModelForPage('poster', 'image_gpt_fast', 'video_omni')).toBe('image_gpt');
  expect(generationModelForPage('video', 'image_gpt', 'video_omni')).toBe('video_omni');
});
