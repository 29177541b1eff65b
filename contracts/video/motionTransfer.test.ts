/*
 * Runs the capability reader, the merge of the options reply, the price line, the draft check and
 * the request builder against one offered capability. A table row states just its changes, which
 * are spread over the offered capability, a valid draft or a valid input, so whatever a row
 * reports comes from those changes. The offered object is shared by the tests, so code under test
 * must not mutate it.
 */
import { expect, test } from 'vitest';
import { motionCapability as offered } from '../../service/video/videoCapabilities';
import { buildMotionTransferRequest } from './buildMotionTransferRequest';
import {
  findMotionTransferCapability,
  mergeMotionTransferOptions,
  motionTransferCapability,
  motionTransferPointsLabel,
} from './motionTransfer';
import { validateMotionTransferDraft } from './validateMotionTransferDraft';

const schema = offered.field_schema;
/**
 * Replaces whole field entries. An entry given here loses the schema's other properties unless the
 * caller spreads them in again, as `frameRate` does.
 */
const withFields = (fields: object) => ({ field_schema: { ...schema, ...fields } });
const frameRate = (changes: object) => withFields({ frame_rate: { ...schema.frame_rate, ...changes } });
const BROKEN = '动作迁移参数配置不可用';

// The first rows are other spellings of valid terms. With a step of 2 the default 24 still lies on
// the grid, while 25 falls between two steps; a step of 0.5 fails because this field takes whole
// numbers. An extra resolution breaks the contract as much as a missing one, and the text 'true'
// doesn't count as true. The last row has a wrong price too, yet reports its status, since that
// reason ranks higher.
test.each([
  [{}, null],
  [{ points_per_second: '1.00' }, null],
  [{ field_schema: Object.entries(schema).map(([name, field]) => ({ name, ...field })) }, null],
  [
    {
      ...withFields({ resolution: { type: 'Select' } }),
      enum_options: { resolution: [{ value: '720P' }, { value: '480P' }] },
      limits: [{ key: 'resolution', default: '720P' }],
    },
    null,
  ],
  [
    {
      strict_increasing_start_times: undefined,
      ...withFields({
        reference_images: { items: { properties: { start_time_seconds: { strictlyIncreasing: true } } } },
      }),
    },
    null,
  ],
  [
    {
      field_schema: Object.entries(schema).map(([name, field]) => ({
        ...field,
        name: name === 'quality_mode' ? '' : name,
      })),
    },
    BROKEN,
  ],
  [frameRate({ step: 2 }), null],
  [frameRate({ step: 2, default: 25 }), BROKEN],
  [frameRate({ step: 0.5 }), BROKEN],
  [withFields({ resolution: { ...schema.resolution, enum: ['480P', '720P', '1080P'] } }), BROKEN],
  [{ strict_increasing_start_times: 'true' }, BROKEN],
  [{ points_per_second: 2 }, BROKEN],
  [{ reference_images_free: 'true' }, BROKEN],
  [{ max_reference_images: 2.5 }, BROKEN],
  [{ submit_endpoint: '/elsewhere' }, BROKEN],
  [{ enabled: undefined }, '动作迁移能力暂未启用'],
  [{ status: 'closed', points_per_second: 2 }, '动作迁移能力暂不可用'],
])('capability %# is selectable, or says why not', (changes, reason) => {
  // For an unrecognised model this gives undefined, not null, so a row that expects null can't
  // pass merely because no capability was read.
  expect(motionTransferCapability({ ...offered, ...changes })?.disabledReason).toBe(reason);
});

test('the smallest stated number of images counts, and defaults come from the schema', () => {
  // The limits say 5, the field says 9 and the module's own ceiling is 7, so the smallest is 5.
  const changes = { limits: { maxReferenceImages: 5 }, ...withFields({ reference_images: { maxItems: 9 } }) };
  expect(motionTransferCapability({ ...offered, ...changes })).toMatchObject({
    maxReferenceImages: 5,
    defaults: { resolution: '480P', quality_mode: 'fast', frame_rate: 24, pose_strength: 0.5 },
  });
});

test('the options reply replaces the listed entries; without it the contract fails', () => {
  // `model` names motion transfer here, but `model_id` is looked at first and names another model,
  // so the entry has to be left alone.
  const omni = { model_id: 'video_omni', model: 'motion_transfer' };
  const list = [{ id: 'motion_transfer', limits: {}, note: 'kept' }, omni, offered];
  // The offered entry is last in the list and still wins, because the order of the known ids
  // decides, not the order of the entries.
  expect(findMotionTransferCapability({ capabilities: list })).toBe(offered);
  // Both motion entries collapse into one at the place of the first. Its `note` survives because
  // the options reply has no monopoly on that field.
  expect(mergeMotionTransferOptions(list, { data: offered })).toEqual([{ ...offered, note: 'kept' }, omni]);
  expect(mergeMotionTransferOptions([omni], { data: offered })).toEqual([omni, offered]);
  expect(
    motionTransferCapability(mergeMotionTransferOptions([offered], { code: 500 })[0])?.disabledReason,
  ).toBe(BROKEN);
});

// At 1 point per second, 12.345678 seconds are shown as 12.35 points. NaN isn't greater than 0, so
// that row falls back to the price per second, and an empty capability has no price to show.
test.each([
  [offered, 12.345678, '预计消耗 12.35 点'],
  [offered, Number.NaN, '1 点/秒'],
  [{}, 5, '扣点以服务端确认为准'],
])('price line %#', (capability, seconds, text) => {
  expect(motionTransferPointsLabel(capability, seconds)).toBe(`${text} · 参考图不额外扣点（图片免费）`);
});

const url = 'https://cdn.example.com/a.png';
const imagesAt = (...times: number[]) => ({
  reference_images: times.map((start_time_seconds) => ({ status: 'ready', url, start_time_seconds })),
});
const params = { quality_mode: 'fast', frame_rate: 24, jitter_strength: 0.3, pose_strength: 0.7 };
/**
 * Has no problems as it stands, which the first row below confirms. The start times 0 and 3 lie
 * within the 8 seconds of video.
 */
const draft = {
  video: { status: 'ready', url, duration: 8 },
  ...imagesAt(0, 3),
  resolution: '720P',
  ...params,
};

// The codes are compared in order. Several bad start times give one code, and the repeated 0 in
// that row isn't reported as not increasing as well. An image that is still uploading has no
// address yet, so it brings two codes.
test.each([
  [{}, []],
  [{ video: null, reference_images: null }, ['video_required', 'reference_image_count_invalid']],
  [
    { video: { status: 'ready', url: 'http://a.example.com', duration: 0 } },
    ['video_url_invalid', 'video_duration_invalid'],
  ],
  [
    { reference_images: [{ status: 'uploading', start_time_seconds: 0 }] },
    ['reference_image_uploading', 'reference_image_first_url_required'],
  ],
  [
    { reference_images: [{ status: 'ready', url, asset_id: '../a', start_time_seconds: 1 }] },
    ['reference_image_reference_invalid', 'reference_image_first_start_time_invalid'],
  ],
  [imagesAt(0, Number.NaN, 0, 8), ['reference_image_start_time_invalid']],
  [imagesAt(0, 3, 3), ['reference_image_start_time_not_increasing']],
  [
    { resolution: '1080P', frame_rate: 31, jitter_strength: 0.35 },
    ['resolution_invalid', 'frame_rate_invalid', 'jitter_strength_invalid'],
  ],
])('a draft with %j has the problems %j', (changes, codes) => {
  expect(validateMotionTransferDraft(offered, { ...draft, ...changes }).errorCodes).toEqual(codes);
});

test('parameters are not judged by a broken contract', () => {
  // The frame rate of 99 gives no message of its own, because a contract that doesn't hold has no
  // range to judge it by. Both obstacles are listed, the weightier first.
  const { messages } = validateMotionTransferDraft(
    { ...offered, enabled: false, contract_version: 'v8' },
    { ...draft, frame_rate: 99 },
  );
  expect(messages).toEqual(['动作迁移能力暂未启用', BROKEN]);
});

/**
 * `image_url` differs from the first reference image in the case of the host alone, and has to be
 * accepted as the same address. The spaces around the request id and the extra `seed` are there to
 * be removed.
 */
const input = {
  model: offered.model_id,
  business_mode: 'crossBorder',
  client_request_id: ' r1 ',
  video_url: url,
  image_url: 'https://CDN.example.com/a.png',
  ...imagesAt(0, 3),
  duration: 8,
  resolution: '720P',
  params: { ...params, output_resolution: '720P', seed: 1 },
};

test('the body holds the agreed fields and no others', () => {
  expect(
    buildMotionTransferRequest({ ...input, workspace: 'image', output_count: 3, price: 0 }, offered),
  ).toEqual({
    ...input,
    business_mode: 'cross',
    workspace: 'video',
    output_count: 1,
    client_request_id: 'r1',
    image_url: url,
    reference_images: [0, 3].map((start_time_seconds) => ({ url, start_time_seconds })),
    params: { ...params, output_resolution: '720P', capability_driven: true, feature: 'motion_transfer' },
  });
});

// The builder translates 'crossBorder' itself, so the translated 'cross' is refused as input. A
// start time of 8 equals the duration and is already too late. The last row changes the resolution
// but leaves `params.output_resolution` at 720P, so the two disagree.
test.each([
  [{ model: 'motion_transfer' }, 'capability_model_mismatch'],
  [{ business_mode: 'cross' }, 'business_mode_invalid'],
  [{ video_url: 'https://me@cdn.example.com/a' }, 'video_url_invalid'],
  [{ image_url: `${url}?other` }, 'image_url_mismatch'],
  [{ reference_images: [{ asset_id: 'a', start_time_seconds: 0 }] }, 'reference_image_first_url_required'],
  [imagesAt(0, 8), 'reference_image_start_time_invalid'],
  [imagesAt(0, 0), 'reference_image_start_time_not_increasing'],
  [{ params: { ...input.params, frame_rate: 99, pose_strength: '1' } }, 'pose_strength_invalid'],
  [{ resolution: '480P' }, 'output_resolution_invalid'],
])('a request with %j is refused with %s', (changes, code) => {
  // An Error instance makes `toThrow` compare the whole message; a plain string would also accept
  // a longer message that contains the code.
  expect(() => buildMotionTransferRequest({ ...input, ...changes }, offered)).toThrow(new Error(code));
});
