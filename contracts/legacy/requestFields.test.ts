/*
 * Pins down how loosely typed page requests are read: form labels, model ids, flags, counts, sizes
 * and reference addresses. The cases favour mixed input, such as padded texts, wrong types and
 * contradicting fields, and show which value wins. Each test calls the helpers directly with small
 * literal records, so no state or order links them.
 */
import { expect, test } from 'vitest';
import { paramValue } from './formFields';
import {
  buildMultiImageParams,
  gatherRequestImageUrls,
  normalizeLegacyImageModel,
  numberField,
  parseBooleanFlag,
  rejectGpt25OnLegacyRoute,
  stampModelFields,
  tilePixelSize,
} from './requestFields';

// The blank first match for 商品名称 ends the search, so the fallback is returned although 杯子 stands
// in the next field.
test('a form field is found by its label; the first one decides', () => {
  const params = { 'p_商品名称（选填）': ' ', p_商品名称: '杯子', 数量_比例: 3, 输出比例: ' 3:4 ' };
  expect(paramValue(params, '商品名称', '商品')).toBe('商品');
  expect(paramValue(params, '比例')).toBe('');
  expect(paramValue(params, '输出比例')).toBe('3:4');
});

// Only the older aliases ignore case; the current ids must match exactly, which is why IMAGE_GPT
// yields an empty text.
test.each([
  [' gpt2 ', 'image_gpt'],
  ['GPT-Image-2', 'image_gpt'],
  ['image_gpt_2_5', 'image_gpt_2_5'],
  ['IMAGE_GPT', ''],
  ['image_nanoBanana2_1', ''],
  [undefined, ''],
])('the older routes know %s as "%s"', (id, model) => {
  expect(normalizeLegacyImageModel(id)).toBe(model);
});

// One field is enough for the refusal, even if the other names an allowed model, and neither
// padding nor capitals hide the id.
test('Vessa 3.5 never takes an older route', () => {
  expect(() => rejectGpt25OnLegacyRoute({ model: 'image_gpt', model_id: ' Image_GPT_2_5 ' })).toThrow(
    'Vessa3.5 必须使用已验证的专用图片生成接口',
  );
  expect(() => rejectGpt25OnLegacyRoute({ model: 'image_gpt' })).not.toThrow();
});

test.each([
  ['image_gpt', 'image_gpt_fast', 'gpt'],
  ['image_nanoBanana2', 'image_nanoBanana2', 'nano'],
])('the fast mode belongs to one model only: %s', (model, clientModel, family) => {
  // Both cases get the same fast-mode params, so only the model id can explain the different
  // client models.
  const params = { client_model: 'image_gpt_fast', client_result_flow: 'direct_multi_output', style: 'a' };
  expect(stampModelFields(params, model)).toEqual({
    client_result_flow: 'direct_multi_output',
    style: 'a',
    model,
    model_id: model,
    model_family: family,
    client_model: clientModel,
    selected_model: model,
    selected_client_model: clientModel,
  });
  // Without a fast mode or the direct flow, the fast client model falls back to the plain one.
  expect(stampModelFields({ client_model: 'image_gpt_fast' }, 'image_gpt').client_model).toBe('image_gpt');
});

test('the params of several pictures lose their counts, and their tier when a size is given', () => {
  const flow = {
    task_type: 'multi_image',
    mode: 'multi_image',
    client_result_flow: 'direct_multi_output',
    aspect_ratio: '3:4',
  };
  // The mode "x" is there to be overwritten, and the counts and expected_return_size to be
  // dropped.
  const params = {
    style: 'a',
    mode: 'x',
    count: 3,
    output_count: 3,
    expected_return_size: 'x',
    size_tier: '2K',
  };
  expect(buildMultiImageParams(params, '3:4')).toEqual({ style: 'a', size_tier: '2K', ...flow });
  expect(buildMultiImageParams(params, '3:4', '768x1024')).toEqual({
    style: 'a',
    resolution: '768x1024',
    output_resolution: '768x1024',
    resolved_size: '768x1024',
    submit_size: '768x1024',
    ...flow,
  });
});

test('reference addresses are listed once, at their first place', () => {
  // The address ending in 2 is written first but comes second, because urls is read before
  // image_urls. The file address, the number 7 and the empty ref add nothing.
  const request = { image_urls: 'https://a.cn/2', urls: ['https://a.cn/1', 'file:///1.png'], images: 7 };
  const refs = [{ url: 'https://a.cn/1' }, { url: 'https://a.cn/3' }, {}];
  expect(gatherRequestImageUrls(request, refs)).toEqual([
    'https://a.cn/1',
    'https://a.cn/2',
    'https://a.cn/3',
  ]);
});

test('loose numbers, flags and tile sizes', () => {
  const params = { a: '2', b: 'zwei', tile_ratio: '3:4' };
  expect([numberField(params, 'a'), numberField(params, 'b'), numberField(params, 'c')]).toEqual([2, 0, 0]);
  // "0" overrides a fallback of true, whereas the unknown "?" takes the fallback.
  expect([parseBooleanFlag(' ON ', false), parseBooleanFlag('0', true), parseBooleanFlag('?', true)]).toEqual(
    [true, false, true],
  );
  // The tile_ratio of 3:4 beats the 16:9 passed in, which counts only when the params have none.
  expect([tilePixelSize('16:9', params), tilePixelSize('16:9', {})]).toEqual(['768x1024', '1280x720']);
});
