/*
 * Checks the image requests built for each model: how inputs are cleaned, which fields carry them,
 * and which combinations are refused with which message. Most cases start from one valid input and
 * change only the fields under test, so a refusal can be traced to them. The last group covers the
 * fields that posters and main images read from a form.
 */
import { describe, expect, test } from 'vitest';
import {
  buildMultiImageRequest,
  clampOutputCount,
  collectReferenceUrls,
  gptMultiImageRequest,
  type MultiImageInput,
  modelImageRequest,
  nanoMultiImageRequest,
  vessa21MultiImageRequest,
  vessa21NormalRequest,
  vessa25MultiImageRequest,
  vessa25NormalRequest,
  vessa35Request,
} from './imageRequests';

const URL_1 = 'https://cdn.example.com/1.png';

/**
 * A valid input for the builders. The spaces around the prompt are deliberate, so that a result of
 * "杯子" shows that it was trimmed.
 */
const anInput = (fields: Partial<MultiImageInput> = {}): MultiImageInput => ({
  businessMode: 'crossBorder',
  sizeTier: '2K',
  aspectRatio: '3:4',
  outputCount: 1,
  userRequirements: ' 杯子 ',
  prompt: ' 杯子 ',
  urls: [URL_1],
  clientRequestId: 'r1',
  ...fields,
});

// Fractions are rounded, the result stays within 1 to 10, and what is not a number gives 1.
test.each([
  ['3', 3],
  [2.5, 3],
  [25, 10],
  [0, 1],
  [undefined, 1],
  ['x', 1],
])('%s pictures asked for are %i', (asked, count) => {
  expect(clampOutputCount(asked)).toBe(count);
});

// Addresses from `urls` come before those from `imageRefs`. The scheme may be in capitals, and a
// reference with only an id adds no address.
test('a reference given twice is listed once, one on this computer never', () => {
  const imageRefs = [{ url: URL_1 }, { url: 'HTTPS://cdn.example.com/2.png' }, { asset_id: 'a1' }];
  expect(collectReferenceUrls({ urls: ['C:/1.png', URL_1], imageRefs })).toEqual([
    URL_1,
    'HTTPS://cdn.example.com/2.png',
  ]);
});

test.each([
  ['gpt25', 'Vessa3.5 仅允许在服务端能力和报价确认后使用 V2 提交'],
  ['other', '请选择支持的图片模型'],
])('family %s has no older request', (modelFamily, message) => {
  expect(() => buildMultiImageRequest({ ...anInput(), modelFamily })).toThrow(message);
});

// "toString" exists on every plain object, so looking a model up by name must not mistake an
// inherited member for a model.
test.each([
  ['image_nanoBanana2', 'image_nanoBanana2'],
  ['image_vessa2_5', 'image_vessa2_5'],
  ['image_vessa3_1', '请选择支持的图片模型'],
  ['image_of_tomorrow', '请选择支持的图片模型'],
  ['toString', '请选择支持的图片模型'],
])('a model is ordered as itself or not at all: %s', (model, expected) => {
  // The call is wrapped in a function because `toThrow` has to make the call itself.
  const order = () => modelImageRequest(model, anInput()).model;
  if (expected === model) expect(order()).toBe(model);
  else expect(order).toThrow(expected);
});

// 682x1023 is exactly 2:3, as both sides are multiples of 341. A ratio without a size gives an
// empty text instead of an error.
test.each([
  ['auto', '1K'],
  ['2:3', '682x1023'],
  ['1:4', ''],
])('Vessa 3.0 at %s gets the size "%s"', (aspectRatio, size) => {
  // The same size stands in five fields, two in the body and three in the params, and they must
  // agree.
  const { params, ...body } = gptMultiImageRequest(anInput({ aspectRatio }));
  expect(body).toMatchObject({ size, resolution: size });
  expect(params).toMatchObject({ output_resolution: size, resolved_size: size, submit_size: size });
});

// One picture is a poster and more are a multi-image task. The 25 also shows that the count is
// limited to 10 here.
test('the picture count selects the Vessa 3.0 task type', () => {
  const named = (outputCount: number) => gptMultiImageRequest(anInput({ outputCount }));
  expect(named(1)).toMatchObject({ workspace: 'poster', output_count: 1, params: { task_type: 'poster' } });
  expect(named(25)).toMatchObject({
    workspace: 'multi_image',
    output_count: 10,
    params: { mode: 'multi_image' },
  });
});

test('the params tell whether there are references, and their marks', () => {
  // The three references are counted as 3 although only two carry a mark, which may stand under
  // `label` or `placeholder`.
  const imageRefs = [{ label: '@图片1' }, { placeholder: '@图片2' }, { url: URL_1 }];
  expect(nanoMultiImageRequest(anInput({ imageRefs })).params).toMatchObject({
    generation_mode: 'image_to_image',
    input_image_count: 1,
    reference_image_count: 3,
    reference_placeholders: ['@图片1', '@图片2'],
  });
  const { params } = nanoMultiImageRequest(anInput({ urls: [] }));
  expect(params).toMatchObject({ generation_mode: 'text_to_image', input_mode: 'text_to_image' });
  // Without references the count is absent, not 0.
  expect(params).not.toHaveProperty('input_image_count');
});

describe.each([
  ['Vessa2.1', vessa21MultiImageRequest],
  ['Vessa2.5', vessa25MultiImageRequest],
])('%s', (label, build) => {
  test.each<[Partial<MultiImageInput>, string]>([
    [{ sizeTier: '8K', prompt: '' }, '当前模型不支持所选分辨率，请重新选择'],
    [{ aspectRatio: '9:21' }, '当前分辨率不支持所选图片比例，请重新选择'],
    [{ prompt: ' ', outputCount: 0 }, `${label} 需要填写提示词`],
    [{ outputCount: 1.5 }, `${label} 每次只支持生成 1–10 张图片`],
    [{ urls: ['http://cdn.example.com/1.png'] }, `${label} 参考图需要 HTTPS 链接`],
    [{ urls: ['https:///1.png'] }, `${label} 参考图需要 HTTPS 链接`],
  ])('refuses %o', (fields, message) => {
    expect(() => build(anInput(fields))).toThrow(message);
  });
});

test('only Vessa2.1 chooses the ratio itself', () => {
  expect(vessa21MultiImageRequest(anInput({ aspectRatio: 'auto' })).aspectRatio).toBe('auto');
  expect(() => vessa25MultiImageRequest(anInput({ aspectRatio: 'auto' }))).toThrow('请重新选择');
});

describe('vessa35Request', () => {
  // An id wins over an address, and an `image_id` is sent as `asset_id`. The count is 1 although 4
  // were asked for, because the workspace is a poster. The two similar names differ in content:
  // `aspect_ratio` holds the ratio, `aspectRatio` the size in pixels.
  test('names each reference by its id or its address', () => {
    const imageRefs = [{ asset_id: 'a1', url: URL_1 }, { image_id: 'i1' }, { url: URL_1 }];
    expect(vessa35Request(anInput({ imageRefs, outputCount: 4 }))).toEqual({
      model: 'image_gpt_2_5',
      business_mode: 'cross',
      workspace: 'poster',
      client_request_id: 'r1',
      prompt: '杯子',
      output_count: 1,
      aspect_ratio: '3:4',
      aspectRatio: '1728x2304',
      resolution: '2K',
      image_refs: [
        { role: 'reference_image', asset_id: 'a1' },
        { role: 'reference_image', asset_id: 'i1' },
        { role: 'reference_image', url: URL_1 },
      ],
    });
  });

  test('keeps the number of pictures for several, and refuses a ratio that the tier lacks', () => {
    expect(vessa35Request({ ...anInput({ outputCount: 4 }), workspace: 'multi_image' }).output_count).toBe(4);
    expect(() => vessa35Request(anInput({ aspectRatio: '1:3' }))).toThrow('请重新选择');
  });
});

describe('the fields of posters and main images', () => {
  const VESSA_21 = 'image_nanoBanana2_1';

  // An empty form gives a 2.1 poster 1K at 9:16, and a 2.5 main image 2K at 1:1. Form fields are
  // found by their label, so the beginning of the name does not matter.
  test('come from the form, with defaults by page and model', () => {
    const fields = { output_count: 1, size: '1K', resolution: '1K' };
    expect(vessa21NormalRequest('poster', VESSA_21, {})).toEqual({
      ...{ ...fields, model: VESSA_21, workspace: 'poster', aspectRatio: '9:16' },
    });
    const form = { p_输出比例: '3:2', p_分辨率: '1K' };
    expect(vessa25NormalRequest('product', 'image_vessa2_5', form)).toEqual({
      ...{ ...fields, model: 'image_vessa2_5', workspace: 'product', aspectRatio: '3:2' },
    });
    expect(vessa25NormalRequest('product', 'image_vessa2_5', {})).toMatchObject({
      size: '2K',
      aspectRatio: '1:1',
    });
  });

  // Null means that the page or model is not handled by this function, while an error means that
  // it is but the chosen value is not available. "auto" is refused here, although the multi-image
  // request of the same model accepts it.
  test('are none for other pages and models, and refused when the model lacks them', () => {
    expect(vessa21NormalRequest('detail', VESSA_21, {})).toBeNull();
    expect(vessa25NormalRequest('poster', VESSA_21, {})).toBeNull();
    expect(() => vessa21NormalRequest('poster', VESSA_21, { 输出比例: 'auto' })).toThrow(
      'Vessa2.1不支持当前输出比例，请重新选择',
    );
    expect(() => vessa25NormalRequest('poster', 'image_vessa2_5', { 分辨率: '8K' })).toThrow(
      'Vessa2.5不支持当前清晰度，请重新选择',
    );
  });
});
