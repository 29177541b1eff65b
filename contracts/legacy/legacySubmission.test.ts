/*
 * Checks `legacySubmission` from outside, by its refusals and by the bodies it returns. Small
 * builders give a complete request, and a table of overrides spoils it in one way after another
 * and names the message expected. Examples then cover posters, collages and admission for the
 * older models. At the end, random requests with local addresses and forbidden fields must yield
 * bodies that are free of both and do not change when they are submitted again.
 */
import fc from 'fast-check';
import { describe, expect, test } from 'vitest';
import type { PlainRecord } from '../values/records';
import { FORBIDDEN_FIELDS, fieldNameKey } from './forbiddenFields';
import { legacySubmission } from './legacySubmission';

const URL_1 = 'https://cdn.example.com/1.png';

/**
 * The overrides are spread last, so a table row states just what is wrong with the request.
 * Setting a field to undefined acts as leaving it out.
 */
const aSkuImage = (fields: PlainRecord = {}): PlainRecord => ({
  model: 'image_nanoBanana2',
  workspace: 'image',
  task_type: 'sku_image',
  output_count: 1,
  client_request_id: 'r1',
  sku_quantity: 3,
  template_id: 'white_background',
  product_image_url: URL_1,
  reference_image_urls: [],
  ...fields,
});

/**
 * Uses Vessa 2.5 unless a row spreads `vessa21` over it, which changes the model and nothing else.
 */
const aPicture = (fields: PlainRecord = {}): PlainRecord => ({
  model: 'image_vessa2_5',
  workspace: 'poster',
  output_count: 1,
  client_request_id: 'r1',
  prompt: '杯子',
  urls: [URL_1],
  ...fields,
});

/**
 * Size, resolution and ratio have the values that the white background of both models demands, so
 * a row fails through its own change.
 */
const aWhiteBackground = (fields: PlainRecord = {}): PlainRecord =>
  aPicture({ workspace: 'white_bg', size: '2K', resolution: '2K', aspectRatio: '1:1', ...fields });

const vessa21 = { model: 'image_nanoBanana2_1' };
/**
 * One sentence answers for every fault of such a request: a wrong size and a local file address
 * both lead to it.
 */
const VESSA21_WHITE = 'Vessa2.1 白底图只支持单张商品图、2K、1:1，请重新确认参数';
const NOT_HTTPS = '参考图片必须是已上传的 HTTPS 地址';
const SKU_NOT_HTTPS = 'SKU 商品图和参考图必须是已上传的 HTTPS 地址，参考图最多 3 张';

// A row may hold more than one fault, and then the message shows which check comes first. The
// first row has an unknown workspace as well, yet the retired video model is what gets reported,
// and its mixed letter case does not hide it.
test.each<[PlainRecord, string]>([
  [{ model_id: 'Video_Grok_Imagine', workspace: 'x' }, '该视频模型已下线，请选择其他模型'],
  [{ model: 'image_gpt_2_5' }, 'Vessa3.5 必须使用已验证的专用图片生成接口'],
  [{ model: 'image_vessa3_1' }, 'Vessa 3.1 已下架，请选择Vessa 3.5（支持 4K）。'],
  [{ model_id: 'video_minimax_h3', workspace: 'video' }, 'MiniMax H3 必须使用已验证的服务端能力合同提交'],
  [{ workspace: 'video' }, '请先选择视频模型'],
  [
    { workspace: 'video', model: 'video_a', urls: ['C:/1.png'] },
    '视频素材必须先上传并使用服务端引用，不能提交本地路径或内联数据',
  ],

  [aSkuImage({ model_id: 'image_gpt' }), '图片模型参数不一致'],
  [aSkuImage({ output_count: 2 }), 'SKU 图片一次只支持生成一张'],
  [aSkuImage({ client_request_id: ' r1' }), '图片请求编号不能为空'],
  [aSkuImage({ size_tier: '2K', size: '1K' }), '图片清晰度参数不一致'],
  [aSkuImage({ aspect_ratio: '1:1', ratio: '3:4' }), '图片比例参数不一致'],
  [aSkuImage({ aspect_ratio: '9:16' }), '当前模型不支持所选 SKU 图片比例'],
  [aSkuImage({ aspect_ratio: '4:5', model: 'image_vessa2_5' }), '当前模型不支持所选 SKU 图片比例'],
  [aSkuImage({ size: '8K' }), '当前模型不支持所选分辨率，请重新选择'],
  [aSkuImage({ sku_quantity: '3' }), 'SKU 数量必须是 1–12 的整数'],
  [aSkuImage({ template_id: 'x' }), 'SKU 画面风格不合法'],
  [aSkuImage({ reference_mode: 'x' }), 'SKU 参考方式不合法'],
  [aSkuImage({ reference_image_urls: [1, 2, 3, 4].map((n) => `${URL_1}?${n}`) }), SKU_NOT_HTTPS],
  [aSkuImage({ product_image_url: 'http://cdn.example.com/1.png' }), SKU_NOT_HTTPS],
  [
    aSkuImage({ reference_image_urls: [`${URL_1}?2`], urls: [`${URL_1}?2`, URL_1] }),
    'SKU 图片链接参数不一致',
  ],

  [aPicture({ model: 'image_gpt', model_id: 'image_vessa2_5' }), '图片模型参数不一致'],
  [aPicture({ workspace: 'detail' }), 'Vessa2.5 仅支持普通图片、商品主图、套图和白底图生成'],
  [aPicture({ ...vessa21, workspace: 'detail' }), 'Vessa2.1 普通图片仅支持海报、商品主图和套图生成'],
  [aPicture({ prompt: ' ' }), '请先输入图片提示词'],
  [aPicture({ client_request_id: '' }), '图片请求编号不能为空'],
  [aPicture({ size: '1K', resolution: '2K' }), '图片清晰度参数不一致'],
  [aPicture({ aspectRatio: '1:1', aspect_ratio: '3:4' }), '图片比例参数不一致'],
  [aPicture({ ratio: '21:9' }), '当前分辨率不支持所选图片比例，请重新选择'],
  [aPicture({ output_count: 2 }), '当前图片工作流只支持单张提交'],
  [aPicture({ output_count: 11, workspace: 'multi_image' }), '图片张数必须为 1–10 张'],
  [aPicture({ urls: ['https://me:pw@cdn.example.com/1.png'] }), NOT_HTTPS],
  [aPicture({ urls: [`${URL_1} `] }), NOT_HTTPS],
  [aPicture({ urls: undefined }), NOT_HTTPS],

  [aWhiteBackground({ resolution: undefined }), 'Vessa2.5 白底图只支持 2K、1:1'],
  [aWhiteBackground({ urls: [URL_1, URL_1] }), NOT_HTTPS],
  [aWhiteBackground({ ...vessa21, size: '1K' }), VESSA21_WHITE],
  [aWhiteBackground({ ...vessa21, urls: ['file:///1.png'] }), VESSA21_WHITE],
])('%o is refused', (request, message) => {
  // `toThrow` with a text looks for it anywhere in the message, so a row may give just a part.
  expect(() => legacySubmission(request)).toThrow(message);
});

describe('older models', () => {
  // Supplies the request number so that the cases can leave it out.
  const bodyOf = (request: PlainRecord) => legacySubmission({ client_request_id: 'r1', ...request }).body;

  test('one picture from the page for several is a poster; more than ten are ten', () => {
    const request = { model: 'image_gpt', workspace: 'multi_image', output_count: 1 };
    const poster = {
      task_type: 'poster',
      original_task_type: 'multi_image',
      client_workspace: 'multi_image',
    };
    // The poster still names `multi_image` as its origin. That trace is what lets a second pass
    // recognise where it came from.
    expect(bodyOf(request)).toMatchObject({ workspace: 'poster', output_count: 1, params: poster });
    expect(bodyOf({ ...request, output_count: 12 })).toMatchObject({
      workspace: 'multi_image',
      output_count: 10,
    });
  });

  test('a collage is one picture and its prompt describes it', () => {
    // `slice_rows` of 2 is enough to ask for a collage; no flow name or column count is needed.
    // The count of 4 must then shrink to 1.
    const request = {
      model: 'image_nanoBanana2',
      workspace: 'product',
      output_count: 4,
      params: { slice_rows: 2 },
    };
    expect(bodyOf({ ...request, prompt: '杯子' })).toMatchObject({
      output_count: 1,
      prompt: expect.stringContaining('一张 2×2 母图'),
    });
    // This prompt already speaks of 2x2, so it has to come back word for word and not inside
    // another description.
    expect(bodyOf({ ...request, prompt: '按 2x2 排列' }).prompt).toBe('按 2x2 排列');
    const buyerShow = { ...request, workspace: 'buyer_show', prompt: '杯子' };
    expect(bodyOf(buyerShow).prompt).toContain('买家秀母图');
    // Only `slice_rows` is set, so no display count is known and the smaller layout of 6 pages
    // applies; the next case names 9 and gets 9.
    const detail = { ...request, workspace: 'detail', prompt: '杯子' };
    expect(bodyOf(detail).prompt).toContain('包含 6 张独立详情页');
    expect(bodyOf({ ...detail, params: { display_output_count: 9 } }).prompt).toContain(
      '包含 9 张独立详情页',
    );
  });

  test('only single posters and pictures of Vessa 2.0 may ask for admission', () => {
    const request = { model: 'image_gpt', workspace: 'poster', output_count: 1 };
    // Starts from a request that may ask for admission and changes one field at a time, so each
    // false below has a single cause: two pictures, another model name, another workspace.
    const may = (fields: PlainRecord) => legacySubmission({ ...request, ...fields }).canAskForAdmission;
    expect([
      may({}),
      may({ output_count: 2 }),
      may({ model_id: 'gpt2' }),
      may({ workspace: 'batch' }),
    ]).toEqual([true, false, false, false]);
    // For this model neither the multi-image page nor a count of 3 stands in the way.
    expect(may({ model: 'image_nanoBanana2', workspace: 'multi_image', output_count: 3 })).toBe(true);
  });
});

/**
 * Kinds of address that mean something only on the customer's own device. The generator mixes them
 * into every picture field, and the last test looks for the same strings in the result.
 */
const LOCAL = [
  'C:\\图片\\1.png',
  'file:///1.png',
  'data:image/png;base64,AA',
  'blob:https://a.cn/1',
  'orvx-local://1',
];

/** Loosely typed requests, as pages and stored tasks produce them. */
const looseRequest = fc.record(
  {
    model: fc.constantFrom('image_gpt', 'image_nanoBanana2', 'gpt2', 'image_other'),
    workspace: fc.constantFrom('product', 'detail', 'poster', 'multi_image', 'batch'),
    output_count: fc.integer({ min: 0, max: 12 }),
    client_request_id: fc.constant('r1'),
    prompt: fc.constantFrom('杯子', '按 3x3 排列', '2×2', '杯子\n面向国内电商，文案语言：中文。'),
    user_requirements: fc.constantFrom('', '夜景'),
    size: fc.constantFrom('1K', '4K', '768x1024'),
    aspectRatio: fc.constantFrom('1:1', '3:4', 'auto'),
    urls: fc.array(fc.constantFrom(URL_1, ...LOCAL)),
    reference_image_urls: fc.array(fc.constantFrom(`${URL_1}?2`, ...LOCAL)),
    product_image_url: fc.constantFrom(URL_1, ...LOCAL),
    image_refs: fc.array(
      fc.record({
        label: fc.constant('@图片1'),
        role: fc.constant('product'),
        url: fc.constantFrom(URL_1, ...LOCAL),
      }),
    ),
    params: fc.dictionary(
      fc.constantFrom(...FORBIDDEN_FIELDS, 'param_x_输出目录', 'slice_rows', 'tile_ratio', '__proto__'),
      fc.constantFrom<unknown>(2, '3:4', { billing: 1, style: 'a' }),
    ),
  },
  { requiredKeys: ['model', 'workspace', 'client_request_id'] },
);

test('nothing local or forbidden leaves, and building a body again gives the same text', () => {
  // Names are compared through `fieldNameKey` on both sides, so a forbidden field is also found
  // under another spelling that leads to the same key.
  const forbidden = new Set([...FORBIDDEN_FIELDS].map(fieldNameKey));
  fc.assert(
    fc.property(looseRequest, (request) => {
      const text = JSON.stringify(legacySubmission(request).body);
      // The reviver serves only to visit every name and value at any depth, including the items of
      // lists; the parsed result is thrown away.
      JSON.parse(text, (name, value) => {
        expect(forbidden.has(fieldNameKey(name)) || name.includes('输出目录')).toBe(false);
        // Compares whole values, so a local path inside a longer text would not be noticed here.
        expect(LOCAL).not.toContain(value);
        return value;
      });
      // The body is parsed from its text before it goes in again, as a stored task would be.
      // Comparing texts and not objects means that the order of the fields has to stay the same
      // too.
      expect(JSON.stringify(legacySubmission(JSON.parse(text)).body)).toBe(text);
    }),
    { numRuns: 1000 },
  );
});
