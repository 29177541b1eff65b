/*
 * Tests how a page's payload becomes the request body for the service, and which payloads are
 * refused. Small builders give an accepted request for each workflow, and a test changes only the
 * fields it is about. Exact texts fix the key order and the defaults, a property test shows that a
 * built body can be built again unchanged, and a table pairs each forbidden payload with its
 * message.
 */
import fc from 'fast-check';
import { describe, expect, test } from 'vitest';
import { gpt25ResolutionAspectRatioSizes } from '../values/imageModels';
import type { PlainRecord } from '../values/records';
import { buildGenerationV2Body, serializeGenerationV2Body } from './buildGenerationV2Body';

/**
 * The changes are spread last, so they can replace a field or, with undefined, take it away. The
 * other picture builders rely on this to drop the prompt.
 */
const anImage = (changes: PlainRecord = {}): PlainRecord => ({
  model: 'image_gpt_2_5',
  business_mode: 'domestic',
  workspace: 'poster',
  client_request_id: 'request-1',
  prompt: '春日海报',
  ...changes,
});
/**
 * The fingerprint has 64 hexadecimal digits, '0f' 32 times. A video can't be submitted without
 * one, so the builder supplies it.
 */
const aVideo = (changes: PlainRecord = {}): PlainRecord => ({
  model: 'video_minimax_h3',
  business_mode: 'cross',
  workspace: 'video',
  client_request_id: 'request-1',
  prompt: '海边',
  quote_fingerprint: '0f'.repeat(32),
  ...changes,
});

/**
 * The count has to equal rows times columns, here 2 × 2 = 4. A 3 × 3 grid that shows 6 is refused
 * below.
 */
const fourTiles = {
  client_result_flow: 'collage_then_client_slice',
  slice_rows: 2,
  slice_cols: 2,
  display_output_count: 4,
};
const product = { asset_id: 'asset-1' };
/**
 * Params given in the changes replace the whole grid instead of merging with it, so a test that
 * alters one number has to spread fourTiles again.
 */
const aBuyerShow = (changes: PlainRecord = {}) =>
  anImage({
    workspace: 'buyer_show',
    task_type: 'buyer_show',
    reference_roles: { product: [product] },
    params: fourTiles,
    ...changes,
  });
/**
 * The prompt is taken out because the service supplies it from a template. Even a blank prompt is
 * refused for this task.
 */
const aSku = (changes: PlainRecord = {}) =>
  anImage({
    workspace: 'image',
    task_type: 'sku_image',
    prompt: undefined,
    sku_quantity: 1,
    product_image_ref: product,
    ...changes,
  });
/**
 * Keeps the poster workspace of anImage; the task type and the two roles make it a hot clone. Each
 * role needs exactly one picture.
 */
const aHotClone = (changes: PlainRecord = {}) =>
  anImage({
    task_type: 'hot_clone_image',
    reference_roles: { own_product: [product], hot_reference: [product] },
    ...changes,
  });
const anItem = (index: number, references: string[] = []) => ({
  index,
  image_type: '主图',
  ratio: '1:1',
  prompt: '白底',
  references,
});
/**
 * output_count has to match the number of items, so a test that changes one without the other gets
 * a refusal. Each item has its own prompt, and the one at the top is therefore removed.
 */
const aSet = (changes: PlainRecord = {}) =>
  anImage({
    workspace: 'multi_image',
    task_type: 'ecommerce_set',
    prompt: undefined,
    output_count: 2,
    analysis_id: 'analysis-1',
    mode: 'main_image_set',
    items: [anItem(1), anItem(2)],
    ...changes,
  });
const aManualSet = (changes: PlainRecord = {}) =>
  aSet({
    analysis_id: undefined,
    input_mode: 'manual',
    assets: [{ ...product, role: 'product', token: '@图片1' }],
    items: [anItem(1, ['@图片1']), anItem(2, ['@图片1'])],
    ...changes,
  });
/**
 * Leaves out client_result_flow unless the params name it, so that the test of the added flow can
 * use the same builder.
 */
const aDetail = (params: PlainRecord, changes: PlainRecord = {}) =>
  anImage({ workspace: 'detail', task_type: 'detail_collage', params, ...changes });

describe('the canonical body', () => {
  test('of a picture, key by key', () => {
    // The blanks around the prompt must be trimmed, and the comma-separated addresses must become
    // two image_refs with the role reference_image.
    const payload = anImage({
      prompt: ' 春日海报 ',
      urls: 'https://a.example/1.png,https://a.example/2.png',
    });
    // The old fingerprint must not appear in a picture's body. Since the text is compared as a
    // whole, it also fixes the order of the keys and the defaults: one picture, 1:1, 1024x1024 at
    // 1K.
    expect(serializeGenerationV2Body(buildGenerationV2Body({ quote_fingerprint: 'old', ...payload }))).toBe(
      '{"model":"image_gpt_2_5","business_mode":"domestic","workspace":"poster","client_request_id":"request-1",' +
        '"prompt":"春日海报","output_count":1,"aspect_ratio":"1:1","aspectRatio":"1024x1024","resolution":"1K",' +
        '"image_refs":[{"role":"reference_image","url":"https://a.example/1.png"},' +
        '{"role":"reference_image","url":"https://a.example/2.png"}],"required_model_revision":2}',
    );
  });

  test('of a video, key by key', () => {
    // The asset id loses its blanks and the duration '06' becomes the number 6. The video and
    // audio lists are not given and must still appear, empty.
    const references = { image_refs: [{ asset_id: ' asset-1 ', role: 'first_frame' }], duration: '06' };
    expect(serializeGenerationV2Body(buildGenerationV2Body(aVideo(references)))).toBe(
      '{"model":"video_minimax_h3","business_mode":"cross","workspace":"video","client_request_id":"request-1",' +
        `"prompt":"海边","output_count":1,"quote_fingerprint":"${'0f'.repeat(32)}","duration":6,"resolution":"2K",` +
        '"ratio":"adaptive","image_refs":[{"role":"first_frame","asset_id":"asset-1"}],"video_refs":[],"audio_refs":[]}',
    );
    // A quote leaves the fingerprint out even when the payload has one. The call above names no
    // mode and keeps it.
    expect(buildGenerationV2Body(aVideo(), 'quote')).not.toHaveProperty('quote_fingerprint');
  });

  // The registered sizes only come close to their ratios: at a height of 2048, exactly 2:3 would
  // be about 1365 wide, not 1360. Ratio and size are therefore matched as registered pairs, not by
  // exact division.
  test.each([
    [
      'the ratio of a given size',
      anImage({ resolution: '2K', aspectRatio: '1360x2048' }),
      '2:3',
      '1360x2048',
    ],
    ['the size of a given ratio', anImage({ aspect_ratio: '1:3' }), '1:3', '688x2048'],
    ['the largest square for a buyer show', aBuyerShow(), '1:1', '2880x2880'],
  ])('gets %s', (_, payload, aspect_ratio, aspectRatio) => {
    expect(buildGenerationV2Body(payload)).toMatchObject({ aspect_ratio, aspectRatio });
  });

  test('a detail collage is cut by the client even when the page does not say so', () => {
    const params = { slice_rows: 3, slice_cols: 3, display_output_count: 9 };
    // The given keys keep their order and the flow is added after them. A different order would be
    // a different text for the same request.
    expect(serializeGenerationV2Body(buildGenerationV2Body(aDetail(params)))).toContain(
      '"params":{"slice_rows":3,"slice_cols":3,"display_output_count":9,"client_result_flow":"collage_then_client_slice"}',
    );
  });

  // Requests are journalled, rebuilt after a crash and compared as text, so the text must be stable.
  test('built again gives the same text', () => {
    // Blank texts are left out because they are refused as a prompt or a tile ratio. Blanks at the
    // ends can still occur, so trimming has to settle in the first build.
    const text = fc.string({ minLength: 1 }).filter((value) => value.trim() !== '');
    // Each asset has either an id or an address, since one with both is refused.
    const asset = fc.oneof(
      fc.stringMatching(/^[a-z0-9-]{1,9}$/).map((asset_id) => ({ asset_id })),
      fc.webUrl({ withQueryParameters: true }).map((url) => ({ url })),
    );
    const assets = (maxLength: number) => fc.array(asset, { minLength: 0, maxLength });
    // With no required keys, any of the fields may be missing. This covers defaults that the first
    // build fills in and the second one reads as given.
    const optional = (fields: Record<string, fc.Arbitrary<unknown>>) =>
      fc.record(fields, { requiredKeys: [] });
    // Both names for the tile ratio can turn up together with different texts, and the choice
    // between them must survive the second build.
    const tileRatios = optional({ tile_ratio: text, tile_aspect_ratio: text });
    const references = assets(5).map((list) => list.map((entry) => ({ ...entry, role: 'reference_image' })));
    // The ratio is drawn from those registered for the chosen tier. Drawn independently, the pair
    // could be one that is refused, such as 1:3 at 2K.
    const canvas = fc.constantFrom(...(['1K', '2K', '4K'] as const)).chain((resolution) =>
      fc.record({
        resolution: fc.constant(resolution),
        aspect_ratio: fc.constantFrom(...Object.keys(gpt25ResolutionAspectRatioSizes[resolution])),
      }),
    );
    // The branches cover the different workflows, since each has fields and defaults of its own.
    // The video durations include both limits, 4 and 15, and a value in digits, '05', that has to
    // become a number.
    const payload = fc.oneof(
      fc
        .tuple(canvas, optional({ prompt: text, image_refs: references, task_type: fc.constant('') }))
        .map(([size, fields]) => anImage({ ...size, ...fields })),
      fc
        .tuple(canvas, tileRatios)
        .map(([size, ratios]) =>
          anImage({ ...size, workspace: 'product_main', params: { ...ratios, ...fourTiles } }),
        ),
      fc.tuple(assets(1), tileRatios).map(([buyer_reference, ratios]) =>
        aBuyerShow({
          reference_roles: { buyer_reference, product: [product] },
          params: { ...fourTiles, ...ratios },
        }),
      ),
      optional({ selling_points: fc.oneof(text, fc.array(text)), reference_image_refs: assets(3) }).map(aSku),
      optional({ user_requirements: fc.string(), prompt: fc.string() }).map(aHotClone),
      optional({ format: fc.constantFrom('jpeg', 'png'), analysis_id: fc.constant(' a ') }).map(aSet),
      fc.constant(aManualSet()),
      optional({ prompt: text, duration: fc.constantFrom(4, '05', 15), image_refs: references }).map(aVideo),
    );
    fc.assert(
      fc.property(payload, fc.constantFrom('quote', 'submit'), (fields, mode) => {
        // The mode is drawn too, because it decides whether a video's body holds the fingerprint.
        // Both builds must use the same one.
        const stored = JSON.stringify(buildGenerationV2Body(fields, mode));
        // The stored body goes back in as a payload, as after a restart. The builder must
        // therefore accept what it adds itself, such as required_model_revision or a size beside
        // its ratio. Parsing the text also drops any field that was undefined.
        expect(JSON.stringify(buildGenerationV2Body(JSON.parse(stored), mode))).toBe(stored);
      }),
    );
  });
});

// The requests come from the builders above with fields changed, so the message shows which rule
// refused them. It can also show the order of the rules: 13 pictures break the limit of ten as
// well, but the general range of 1–12 is reported.
describe('a request is refused', () => {
  // The `__proto__` case is built through JSON.parse, which makes it an ordinary own key. Written
  // in an object literal it would set the prototype instead, and the builder would have no such
  // key to refuse.
  const unregistered = '图片/视频请求含未登记或服务端保留字段，请重新获取生成参数';
  // Expected both for a ratio that the tier doesn't have, 1:3 at 2K, and for one that contradicts
  // the given size, 16:9 beside 1024x1024.
  const unfitting = '图片逻辑比例与登记像素尺寸不一致';
  test.each<[string, unknown, string]>([
    ['for another model', anImage({ model: 'image_gpt' }), '请选择支持专用接口的图片或视频模型'],
    ['with a price from a reply', anImage({ charged_points: 1 }), unregistered],
    [
      'with a key that would change its prototype',
      JSON.parse(JSON.stringify(anImage()).replace('{', '{"__proto__":{},')),
      unregistered,
    ],
    [
      'with the market in our own words',
      anImage({ business_mode: 'crossBorder' }),
      '业务模式必须为 domestic 或 cross',
    ],
    ['in a foreign workspace', anImage({ workspace: 'video' }), '当前模型不支持此工作区'],
    ['with a blank prompt', anImage({ prompt: ' ' }), '请填写有效生成提示词'],
    [
      'without an id',
      anImage({ client_request_id: undefined }),
      'client_request_id 请求标识必须为 1–120 字符',
    ],
    [
      'with too long an id',
      anImage({ client_request_id: 'r'.repeat(121) }),
      'client_request_id 请求标识必须为 1–120 字符',
    ],
    ['with a count in digits', anImage({ output_count: '1' }), '图片输出张数必须为整数'],
    [
      'with 13 pictures',
      anImage({ workspace: 'multi_image', output_count: 13 }),
      '输出张数必须为 1–12 的整数',
    ],
    [
      'with 11 pictures',
      anImage({ workspace: 'multi_image', output_count: 11 }),
      '普通多图每个请求最多十张图片',
    ],
    ['with two posters', anImage({ output_count: 2 }), '此图片工作流每个请求只能生成一张图片'],
    ['at an unknown tier', anImage({ resolution: '8K' }), 'Vessa3.5 仅支持登记的 1K、2K、4K 档位'],
    [
      'with the size of another tier',
      anImage({ aspectRatio: '2048x2048' }),
      'Vessa3.5 仅支持所选档位登记的像素尺寸',
    ],
    ['with a ratio the tier lacks', anImage({ resolution: '2K', aspect_ratio: '1:3' }), unfitting],
    [
      'with a ratio that is not its size',
      anImage({ aspect_ratio: '16:9', aspectRatio: '1024x1024' }),
      unfitting,
    ],
    [
      'on a wide white background',
      anImage({ workspace: 'white_bg', aspect_ratio: '16:9' }),
      '白底工作流仅支持 1:1 画布',
    ],
    ['with references told twice', anImage({ urls: [], image_refs: [] }), 'image_refs 与 urls 不能混用'],
    [
      'with a blank between addresses',
      anImage({ urls: 'https://a.example/1, https://a.example/2' }),
      '素材必须为已上传的有效 HTTP/HTTPS 地址',
    ],
    [
      'with a login in an address',
      anImage({ urls: ['https://me:pw@a.example/1'] }),
      '素材必须为已上传的无凭据 HTTP/HTTPS 地址',
    ],
    [
      'with a local path for an id',
      anImage({ image_refs: [{ role: 'reference_image', asset_id: 'C:\\a.png' }] }),
      '素材 ID 无效，请重新上传',
    ],
    [
      'with an id and an address',
      anImage({ image_refs: [{ role: 'reference_image', url: '', ...product }] }),
      '每个素材必须且只能提供一个 asset_id 或 url',
    ],
    ['with fields of another workflow', anImage({ sku_quantity: 1 }), '专用工作流字段不能用于其他图片业务'],
    ['with a grid for a poster', anImage({ params: fourTiles }), '当前工作流不接受母图或高速参数'],
    [
      'for a SKU picture without its task',
      aSku({ prompt: 'x', task_type: '', sku_quantity: undefined, product_image_ref: undefined }),
      '图片工作区与任务类型不一致',
    ],
    [
      'for a detail grid of the wrong size',
      aDetail({ slice_rows: 3, slice_cols: 3, display_output_count: 6 }),
      '母图需要登记的网格与客户端切片流程',
    ],
    [
      'for a detail grid in digits',
      aDetail({ slice_rows: '3', slice_cols: 3, display_output_count: 9 }),
      '母图网格和显示张数必须为整数',
    ],
    [
      'for a product collage that nobody cuts',
      anImage({ workspace: 'product_main', params: { ...fourTiles, client_result_flow: 'direct' } }),
      '母图需要登记的网格与客户端切片流程',
    ],
    [
      'for a blank tile ratio',
      aDetail({ ...fourTiles, slice_cols: 3, display_output_count: 6, tile_ratio: ' ' }),
      '母图切片比例必须为非空字符串',
    ],
    ['for two buyer shows', aBuyerShow({ output_count: 2 }), '买家秀必须使用独立工作流并生成一张母图'],
    [
      'for a buyer show with ordinary references',
      aBuyerShow({ image_refs: [] }),
      '买家秀只接受商品图和买家参考图角色',
    ],
    [
      'for a buyer show of two products',
      aBuyerShow({ reference_roles: { product: [product, product] } }),
      '买家秀需要一张商品图及最多一张买家参考图',
    ],
    [
      'for a buyer show of nine',
      aBuyerShow({ params: { ...fourTiles, slice_rows: 3 } }),
      '买家秀母图必须使用 2×2 四切',
    ],
    [
      'for a SKU picture with a prompt',
      aSku({ prompt: ' ' }),
      '该工作流提示词由服务端模板或套图items提供，不允许顶层prompt',
    ],
    ['for a SKU quantity in digits', aSku({ sku_quantity: '1' }), 'sku_quantity必须为1–12整数'],
    ['for a SKU picture without a product', aSku({ product_image_ref: undefined }), '专用素材引用格式不正确'],
    [
      'for a hot clone with a third role',
      aHotClone({ reference_roles: { own_product: [], hot_reference: [], more: [] } }),
      '复刻需要自有商品和爆款参考两个角色',
    ],
    [
      'for a hot clone without its model picture',
      aHotClone({ reference_roles: { own_product: [product], hot_reference: [] } }),
      '每个复刻角色恰好需要一张素材',
    ],
    ['for a set with an item missing', aSet({ output_count: 3 }), '套图items与输出数必须一致，仅支持1–12张'],
    [
      'for a set with an index twice',
      aSet({ items: [anItem(1), anItem(1)] }),
      '套图index必须为范围内唯一整数',
    ],
    [
      'for a set with a wrong tag',
      aSet({ items: [anItem(1), anItem(2, ['@图片10'])] }),
      '套图引用必须为不重复的@图片1至@图片9标签',
    ],
    ['for a set with too long an analysis id', aSet({ analysis_id: 'a'.repeat(81) }), '分析标识超过80字符'],
    [
      'for a set of the user with an analysis',
      aManualSet({ analysis_id: 'analysis-1' }),
      '手动套图不能混用分析标识',
    ],
    [
      'for a set that does not show the product',
      aManualSet({ assets: [{ ...product, role: 'scene', token: '@图片1' }] }),
      '手动套图每张都需要引用已上传的商品图，且其它引用必须属于本次素材',
    ],
    [
      'for a set that points at a missing picture',
      aManualSet({ items: [anItem(1, ['@图片1']), anItem(2, ['@图片1', '@图片2'])] }),
      '手动套图每张都需要引用已上传的商品图',
    ],
    [
      'for a video without its quote',
      aVideo({ quote_fingerprint: undefined }),
      '服务器报价校验尚未完成，请重新点击生成或继续原请求',
    ],
    ['for two videos', aVideo({ output_count: 2 }), '输出张数必须为 1–1 的整数'],
    ['for a long video', aVideo({ duration: 16 }), '视频时长必须为 4–15 的整数'],
    [
      'for a video with two first frames',
      aVideo({ image_refs: [1, 2].map(() => ({ role: 'first_frame', ...product })) }),
      'H3 素材数量超过当前支持范围',
    ],
    [
      'for a video with a frame and a sound',
      aVideo({
        image_refs: [{ role: 'last_frame', ...product }],
        audio_refs: [{ role: 'reference_audio', ...product }],
      }),
      '首尾帧不能与参考图片、视频或音频混用',
    ],
    [
      'for a video among the pictures',
      aVideo({ image_refs: [{ role: 'reference_video', ...product }] }),
      '素材角色不受支持',
    ],
  ])('%s', (_, payload, message) => {
    // toThrow with a string looks for a part of the message, so a row may give just the beginning,
    // as the one for a missing picture does.
    expect(() => buildGenerationV2Body(payload)).toThrow(message);
  });
});
