/*
 * Checks which changes leave the OMNI capability selectable, what body the request builder makes
 * and which refusal proves that nothing was charged. Rows state their changes to an offered
 * capability or to a valid input.
 */
import { expect, test } from 'vitest';
import { omniCapability as offered } from '../../service/video/videoCapabilities';
import { omniCapability } from './omni';
import { buildOmniRequest, isOmniParameterRefusal } from './omniRequest';

const withFields = (fields: object) => ({ field_schema: { ...offered.field_schema, ...fields } });
const broken = { disabledReason: 'OMNI 参数能力不可用' };

// Without a list of durations, both bounds are needed, and '10' as text is good enough. A stated
// null bound isn't the same as an absent one and breaks the parameters. So does a required image
// field that allows no images, since the request could never satisfy it.
test.each([
  [
    { available: undefined },
    { selectable: true, maxImages: 1, defaults: { duration: 10, ratio: '16:9', resolution: '720p' } },
  ],
  [
    { ...withFields({ duration: {} }), limits: { min_duration: 5, max_duration: '10' } },
    { selectable: true },
  ],
  [
    withFields({ duration: { enum: [5, '10'] }, resolution: { options: [{ value: '720P' }] } }),
    { selectable: true },
  ],
  [{ aspect_ratio: '9:16' }, { options: { ratios: ['9:16'] }, defaults: { ratio: '9:16' } }],
  [
    { limits: { supportsImageInput: false }, max_video_count: 0 },
    { selectable: true, maxImages: 0, supportsVideoInput: false },
  ],
  [{ max_duration: 8 }, broken],
  [{ min_duration: null }, broken],
  [withFields({ duration: {} }), broken],
  [{ enum_options: { resolution: '720p' } }, broken],
  [{ required_fields: ['negative_prompt'] }, broken],
  [withFields({ images: { required: true, maxItems: 0 } }), broken],
  [{ points_per_second: 0 }, { disabledReason: 'OMNI 能力缺少有效单价' }],
  [{ status: 'Suspended' }, { disabledReason: 'OMNI 能力暂不可用' }],
  [{ enabled: undefined }, { disabledReason: 'OMNI 能力未启用' }],
])('capability %#', (changes, expected) => {
  // Compares just the properties that a row names, so the others may differ unnoticed.
  expect(omniCapability({ ...offered, ...changes })).toMatchObject(expected);
});

/**
 * The capitals in the host show that the address isn't normalized on its way into the body.
 */
const url = 'https://CDN.example.com/a.png';
const input = {
  model: offered.model_id,
  business_mode: 'crossBorder',
  client_request_id: 'r1',
  prompt: '杯子',
  duration: '10',
  aspect_ratio: '9:16',
  resolution: '720P',
};

test('the body has the one duration and resolution, and the address as it was typed', () => {
  // A list with one image becomes plain text, an empty list leaves `video` out, and the unknown
  // `price` is dropped. The text '10' becomes a number and '720P' lower case.
  expect(buildOmniRequest({ ...input, images: [` ${url} `], video: [], price: 1 }, offered)).toEqual({
    ...input,
    business_mode: 'cross',
    workspace: 'video',
    output_count: 1,
    duration: 10,
    resolution: '720p',
    images: url,
  });
});

// The second column changes the capability instead of the input. `aspectRatio` conflicts with the
// `aspect_ratio` already in the input, and the same image given twice still counts as two.
test.each([
  [{ model: 'video_omni' }, {}, 'OMNI 模型与服务端能力不匹配'],
  [{ output_count: 2 }, {}, 'output_count_invalid'],
  [{ duration: 6 }, {}, 'OMNI 时长仅支持 10 秒'],
  [{ aspectRatio: '16:9' }, {}, 'OMNI 画面比例参数冲突'],
  [{ resolution: '1080p' }, {}, 'OMNI 分辨率仅支持 720p'],
  [{ images: [url, url] }, {}, '参考图片最多支持 1 个'],
  [{ video: 'https://me@cdn.example.com/a' }, {}, '参考视频必须使用有效的 HTTPS URL'],
  [{ images: url }, { max_image_count: 0 }, '当前 OMNI 能力不支持参考图片'],
  [{}, { requiredFields: ['video'] }, '请添加 OMNI 必需的参考视频'],
])('%j with %j is refused: %s', (changes, capability, message) => {
  expect(() => buildOmniRequest({ ...input, ...changes }, { ...offered, ...capability })).toThrow(message);
});

test('only the exact refusal proves that nothing was charged', () => {
  const payload = {
    allowed: false,
    reason: '参数',
    error_code: 'OMNI_INVALID_PARAMETERS',
    task_id: null,
    charged: false,
    charged_points: 0,
    terminal: true,
    retryable: false,
  };
  // The unchanged payload is the only one that proves the refusal. An additional key, a charge
  // given as text and a blank reason each spoil it, and so does another status around the same
  // payload.
  const errors = [{}, { more: 1 }, { charged_points: '0' }, { reason: ' ' }].map((changes) => ({
    status: 400,
    payload: { ...payload, ...changes },
  }));
  // `map` also passes the index and the array, so a second parameter on this function would be
  // filled by accident.
  expect([...errors, { status: 502, payload }].map(isOmniParameterRefusal)).toEqual([
    true,
    false,
    false,
    false,
    false,
  ]);
});
