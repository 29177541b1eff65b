/*
 * Checks the MiniMax H3 capability reader, material check, draft check, request builder, cost line
 * and mode switch against each other's real code, without mocks. The fixtures start from one entry
 * of the capability document, and most table rows change a few members of a fixture, so the
 * expected result follows from that change. Codes and messages are compared exactly, including
 * their order.
 */
import { expect, test } from 'vitest';
import document from '../../service/capabilities/generation-v2.json';
import { minimaxH3Capability, minimaxH3CostLabel } from './minimaxH3';
import { planMaterialModeSwitch, resolveMaterialModeSwitch, validateH3Materials } from './minimaxH3Materials';
import { buildMinimaxH3Request, type MinimaxH3Draft, validateMinimaxH3Draft } from './minimaxH3Request';

/**
 * The second model of the document has to be MiniMax H3, so reordering that document breaks these
 * fixtures. The route mark is added here.
 */
const v2 = { ...document.models[1], generationRoute: 'v2' };
/**
 * Replaces whole field entries. A field set to undefined is skipped by `fieldMap`, as if the
 * schema did not name it.
 */
const withFields = (fields: object) => ({ field_schema: { ...document.models[1]?.field_schema, ...fields } });
const duration = { default: 5, min: 4, max: 15 };
/**
 * Without the route mark, `enabled` must be exactly true and video input exactly false. The price
 * is text, which `positiveNumber` reads as 0.1.
 */
const legacy = {
  ...v2,
  generationRoute: undefined,
  enabled: true,
  supports_video_input: false,
  points_per_second: '0.1',
};
/**
 * With `image_refs` gone, `materialContract` goes on to the branch that looks for one field per
 * role.
 */
const withRoleFields = {
  ...legacy,
  ...withFields({
    image_refs: undefined,
    first_frame: { type: 'image' },
    last_frame: { type: 'url' },
    images: { type: 'list' },
  }),
};

// Null means selectable. The duration row of type `number` has no step, so it passes through the
// capability-wide choice list; adding `enum: [4, 5]` makes the field's own list win, and it fails.
// The row with `minimum: '4'` fails because `minimum` is read before `min` and text is not equal
// to 4.
test.each<[object, string | null]>([
  [v2, null],
  [legacy, null],
  [withRoleFields, null],
  [{ ...v2, category: 'Video-Generation' }, null],
  [{ ...v2, ...withFields({ duration: { ...duration, type: 'number' } }) }, null],
  [{ ...legacy, enabled: undefined }, '暂未启用'],
  [{ ...v2, available: undefined }, '暂不可用'],
  [{ ...v2, category: 'video' }, '能力分类配置不可用'],
  [{ ...legacy, supports_video_input: true }, '输入能力配置不可用'],
  [{ ...v2, ...withFields({ audio_refs: undefined }) }, '输入能力配置不可用'],
  [{ ...legacy, points_per_second: undefined }, '暂无有效单价'],
  [{ ...v2, ...withFields({ duration: { ...duration, type: 'number', enum: [4, 5] } }) }, '参数配置不可用'],
  [{ ...v2, ...withFields({ duration: { ...duration, type: 'integer', minimum: '4' } }) }, '参数配置不可用'],
  [{ ...legacy, max_reference_images: 8 }, '参数配置不可用'],
])('capability %# is selectable, or says why not', (capability, reason) => {
  expect(minimaxH3Capability(capability)?.disabledReason).toBe(reason && `MiniMax H3 ${reason}`);
});

/**
 * A given reference replaces the default asset id instead of joining it, so `{ image_id: 'a' }`
 * yields a material with one reference.
 */
const ready = (role: string, reference: object = { asset_id: 'a1' }) => ({
  role,
  status: 'ready',
  ...reference,
});
/**
 * Uses a real `File`, because a plain record in its place is refused.
 */
const local = (role: string, type: string) => ({
  role,
  status: 'local',
  file: new File([''], 'a', { type }),
  url: 'blob:x',
});

// Codes are listed in the order in which the check adds them. A null material becomes an empty
// record, so it fails both on its role and on its status. In the mode `other` the same null adds
// nothing, since an unknown mode ends the check early.
test.each([
  ['frames', [ready('first_frame'), local('last_frame', 'image/png')], []],
  [
    'references',
    [ready('reference_video', { url: 'http://cdn.example.com/a' }), local('reference_audio', 'audio/wav')],
    [],
  ],
  ['other', [null], ['material_mode_invalid']],
  [
    'frames',
    [ready('first_frame'), ready('first_frame'), ready('reference_video')],
    ['first_frame_limit', 'material_mode_conflict'],
  ],
  ['references', Array(10).fill(ready('reference_image')), ['reference_image_limit']],
  ['references', [null], ['material_role_invalid', 'material_reference_invalid']],
  ['frames', [local('first_frame', 'image/gif')], ['material_local_invalid']],
  [
    'frames',
    [{ ...local('first_frame', ''), file: { name: 'a', type: 'image/png' } }],
    ['material_local_invalid'],
  ],
  [
    'frames',
    [ready('first_frame', { asset_id: 'a', url: 'https://cdn.example.com/a' })],
    ['material_reference_invalid'],
  ],
  ['frames', [ready('first_frame', { url: 'https://192.168.1.1/a' })], ['material_reference_invalid']],
  ['references', [ready('reference_video', { image_id: 'a' })], ['material_reference_invalid']],
])('materials %# in the mode %s', (mode, materials, codes) => {
  expect(validateH3Materials(mode, materials, { allowLocal: true }).errorCodes).toEqual(codes);
});

const draft = {
  prompt: ' 杯子 ',
  duration: 5,
  resolution: '2K',
  ratio: '16:9',
  materialMode: 'frames',
  materials: [],
};

// No single capability check looks at `status`, so `offline` is caught by the last one, which
// passes on the disabled reason.
test('a reason that no other check names arrives as a broken contract', () => {
  expect(validateMinimaxH3Draft({ ...legacy, status: 'offline' }, draft)).toEqual({
    valid: false,
    errorCodes: ['capability_contract_invalid'],
    messages: ['MiniMax H3 暂不可用'],
  });
});

/**
 * The route follows from object identity: `v2` itself gets the mark, a spread copy of it does not.
 * `more` comes last and can override the route or the request id.
 */
const build = (capability: object, changes: object = {}, more: object = {}) =>
  buildMinimaxH3Request({
    generationRoute: capability === v2 ? 'v2' : undefined,
    capability,
    businessMode: 'crossBorder',
    clientRequestId: 'r1',
    draft: { ...draft, ...changes } as MinimaxH3Draft,
    ...more,
  });

const reference = { role: 'first_frame', asset_id: 'a1' };
// One first frame is sent in three layouts. The v2 body also carries empty video and audio lists,
// which the legacy body leaves out.
test.each([
  [
    v2,
    {
      model: 'video_minimax_h3',
      business_mode: 'cross',
      image_refs: [reference],
      video_refs: [],
      audio_refs: [],
    },
  ],
  [legacy, { model_id: 'video_minimax_h3', business_mode: 'crossBorder', image_refs: [reference] }],
  [
    withRoleFields,
    { model_id: 'video_minimax_h3', business_mode: 'crossBorder', first_frame: { asset_id: 'a1' } },
  ],
])('body %# follows its route and material contract', (capability, fields) => {
  const base = {
    workspace: 'video',
    output_count: 1,
    client_request_id: 'r1',
    prompt: '杯子',
    duration: 5,
    resolution: '2K',
    ratio: '16:9',
  };
  expect(build(capability, { materials: [ready('first_frame')] })).toEqual({ ...base, ...fields });
});

// An id of 121 characters is one over the limit. The last two rows share a code but fail in
// different places: the local file in the draft check, the image id in the extra check for v2.
test.each([
  ['generation_route_mismatch', () => build(v2, {}, { generationRoute: undefined })],
  ['client_request_id_invalid', () => build(v2, {}, { clientRequestId: 'a'.repeat(121) })],
  ['prompt_required,duration_invalid', () => build(v2, { prompt: ' ', duration: 3 })],
  [
    'reference_video_unsupported,material_mode_conflict',
    () => build(legacy, { materials: [ready('reference_video')] }),
  ],
  ['material_reference_invalid', () => build(v2, { materials: [local('first_frame', 'image/png')] })],
  ['material_reference_invalid', () => build(v2, { materials: [ready('first_frame', { image_id: 'a' })] })],
])('a request is refused with %s', (code, attempt) => {
  expect(attempt).toThrow(new Error(code));
});

// Plain multiplication of 0.1 by 6 gives 0.6000000000000001, so this row shows that the label does
// not use it. 16 seconds is outside the known durations and has no estimate.
test('the cost line is exact', () => {
  expect([6, 16].map((seconds) => minimaxH3CostLabel(legacy, seconds).split('，')[0])).toEqual([
    '预计消耗 0.6 点',
    '暂不可估算',
  ]);
});

// An empty list switches without confirmation, and staying in the same mode keeps the materials
// even when confirmed.
test.each([
  ['references', [], false, { mode: 'references', materials: [] }],
  ['references', [1], false, { mode: 'frames', materials: [1] }],
  ['references', [1], true, { mode: 'references', materials: [] }],
  ['frames', [1], true, { mode: 'frames', materials: [1] }],
] as const)('from frames to %s with %j, confirmed: %s', (target, materials, confirmed, expected) => {
  expect(
    resolveMaterialModeSwitch(planMaterialModeSwitch('frames', target, [...materials]), confirmed),
  ).toEqual(expected);
});
