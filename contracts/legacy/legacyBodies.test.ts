/*
 * Runs whole page requests through the submission functions and compares path and body with stored
 * results. The `requests` table pairs each fixture name with the function that shapes it and the
 * request to shape, and one parametrised test walks the table. Further tests check what the three
 * dedicated functions refuse and how the size of a single main image is found.
 */
import { expect, test } from 'vitest';
import type { PlainRecord } from '../values/records';
import {
  detailCollageSubmission,
  productMainFastSubmission,
  whiteBgGptSubmission,
} from './dedicatedSubmissions';
import bodies from './fixtures/legacyBodies.json';
import { gptMultiImageRequest, nanoMultiImageRequest, vessa21MultiImageRequest } from './imageRequests';
import { legacySubmission } from './legacySubmission';

// Page requests; the fixture file holds the bodies that the service receives.

const URL_1 = 'https://cdn.example.com/1.png';
const URL_2 = 'https://cdn.example.com/2.png';

/**
 * Both `userRequirements` and `prompt` are filled because the builders for Vessa 2.0 and 3.0 read
 * the first and the one for Vessa 2.1 reads the second.
 */
const pictures = {
  businessMode: 'crossBorder',
  sizeTier: '2K',
  aspectRatio: '3:4',
  outputCount: 2,
  userRequirements: '雪山下的保温杯',
  prompt: '雪山下的保温杯',
  urls: [URL_1],
  clientRequestId: 'r1',
};
/**
 * The ref carries an asset id beside a `blob:` address, as a page does that still shows its own
 * preview of an uploaded picture.
 */
const imageRefs = [{ placeholder: '@图片1', role: 'product', asset_id: 'a1', url: 'blob:https://app/1' }];

/**
 * Spread first in the records below, so that a later field such as `urls` or `output_count` can
 * replace the one given here.
 */
const common = { business_mode: 'domestic', output_count: 1, client_request_id: 'r1', urls: [URL_1] };
/**
 * Either the flow name or the 2 by 2 grid would be enough for `asksForCollage`; the request gives
 * both.
 */
const collage = { slice_rows: 2, slice_cols: 2, client_result_flow: 'collage_then_client_slice' };
const mainImages = { ...common, workspace: 'product', prompt: '母图：四种场景', aspectRatio: '3:4' };
const whiteBackground = {
  ...{ ...common, workspace: 'white_bg', prompt: '纯白背景' },
  ...{ size: '2K', resolution: '2K', aspectRatio: '1:1' },
};
/**
 * `urls` lists the product picture first and the reference after it, in agreement with the two
 * separate fields. Keep them in step when changing one, since SKU links that contradict each other
 * are refused.
 */
const skuPicture = {
  ...{ ...common, workspace: 'image', task_type: 'sku_image', urls: [URL_1, URL_2] },
  ...{ product_image_url: URL_1, reference_image_urls: [URL_2], reference_mode: 'lighting' },
  ...{ sku_quantity: 3, template_id: 'white_background', aspect_ratio: '4:5', size_tier: '1K' },
  params: { task_type: 'sku_image', sku_quantity_label: '3 件装' },
};
const video = {
  ...{ ...common, workspace: 'video', prompt: '杯子缓缓旋转', duration: '5', aspect_ratio: '9:16' },
  charged_points: 3,
};
const capabilityVideo = {
  ...{ ...video, model_id: 'video_b', firstFrameUrl: URL_1 },
  params: { capability_driven: true, watermark: false, provider: 'x' },
};

/**
 * The key type ties this table to the fixture file: a stored body without a request here, or a
 * request without a stored body, does not compile.
 */
const requests: Record<keyof typeof bodies, [shape: typeof legacySubmission, request: PlainRecord]> = {
  'Vessa2.0, two pictures': [legacySubmission, nanoMultiImageRequest(pictures)],
  'Vessa2.0, main images as one collage': [
    legacySubmission,
    {
      ...{ ...mainImages, model: 'image_nanoBanana2', size: '3072x4096', resolution: '3072x4096' },
      params: { param_product_dir_输出目录: 'D:\\图片', param_product_ratio_输出比例: '3:4', ...collage },
    },
  ],
  'Vessa2.0, SKU picture': [legacySubmission, { ...skuPicture, model: 'image_nanoBanana2' }],
  'Vessa2.1, two pictures': [legacySubmission, vessa21MultiImageRequest(pictures)],
  'Vessa2.1, white background': [legacySubmission, { ...whiteBackground, model: 'image_nanoBanana2_1' }],
  'Vessa2.5, main images as one collage': [
    legacySubmission,
    { ...mainImages, model: 'image_vessa2_5', size: '2K', resolution: '2K', params: collage },
  ],
  'Vessa2.5, white background': [legacySubmission, { ...whiteBackground, model: 'image_vessa2_5' }],
  'Vessa3.0, one picture': [
    legacySubmission,
    gptMultiImageRequest({ ...pictures, outputCount: 1, imageRefs }),
  ],
  'Vessa3.0, SKU picture': [legacySubmission, { ...skuPicture, model: 'image_gpt' }],
  'Vessa3.0, detail pages': [
    detailCollageSubmission,
    {
      ...{ ...common, workspace: 'detail', prompt: '按固定网格排列，不要生成单张详情页' },
      params: { slice_rows: 3, slice_cols: 3, tile_ratio: '3 : 4', display_output_count: 9, billing: 1 },
    },
  ],
  'Vessa3.0, fast main images': [
    productMainFastSubmission,
    { ...mainImages, output_count: 4, params: { p_提示词模式: 'AI智能匹配', quality: 'high', style: 'a' } },
  ],
  'Vessa3.0, white background': [whiteBgGptSubmission, { ...whiteBackground, product_type: '保温杯' }],
  'older video': [
    legacySubmission,
    { ...video, model: 'video_a', urls: [URL_1, URL_2], params: { style: 'a' } },
  ],
  'video with capabilities': [legacySubmission, capabilityVideo],
  'video that takes addresses only': [
    legacySubmission,
    { ...capabilityVideo, output_count: 4, client_no_video_input_spec: true },
  ],
};

// The trip through JSON drops undefined fields, just as sending would, so the comparison covers
// what really leaves and not how the record was put together.
test.each(Object.entries(requests))('%s', (name, [shape, request]) => {
  const { path, body } = shape(request);
  expect(JSON.parse(JSON.stringify({ path, body }))).toEqual(bodies[name as keyof typeof bodies]);
});

test.each([detailCollageSubmission, productMainFastSubmission, whiteBgGptSubmission])(
  '%o refuses a picture that was not uploaded',
  (shape) => {
    // One local path among uploaded addresses is enough to refuse the whole request; the bad
    // picture is not silently left out.
    expect(() => shape({ ...common, urls: [URL_1, 'C:\\1.png'] })).toThrow(
      '参考图片尚未上传完成，请稍后再生成',
    );
    // The text is matched as a part of the message, so the wording around the model name may
    // change.
    expect(() => shape({ ...common, model_id: 'image_gpt_2_5' })).toThrow('Vessa3.5');
  },
);

test('the params of one main image of Vessa3.0 give its size, although they are not sent', () => {
  // The request names no size, so 768x1024 can only follow from the `tile_ratio` of 3:4. The
  // params must therefore be read before they are left out of the body.
  const request = { ...common, workspace: 'product', prompt: '杯子', params: { tile_ratio: '3:4' } };
  const { body } = legacySubmission({ ...request, model: 'image_gpt' });
  expect([body.size, body.params]).toEqual(['768x1024', undefined]);
});
