import { expect, test } from 'vitest';
import type { CanvasEditorState, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasModelRoute } from '../../../contracts/canvas/CanvasModelRoutes';
import { buildRunEditorState } from './buildRunEditorState';
import { formFromEditorState } from './CanvasGenerationForm';
import { modelOptionsFor } from './modelOptionsFor';
import { modelPriceLabel, modelsForNode } from './modelRoutes';
import { normalizeEditorState } from './normalizeEditorState';

const node = (type: string, editor_state: CanvasEditorState = {}, current_payload: object | null = null) =>
  ({ id: type, type, editor_state, current_payload }) as CanvasNode;

const route = (key: string, fields: Partial<CanvasModelRoute> = {}): CanvasModelRoute => ({
  key,
  display_name: key,
  enabled: true,
  ...fields,
});

const classic = route('classic', {
  resolutions: ['720p', '2K'],
  aspect_ratios: ['16:9', '1:1'],
  request_fields: ['quality'],
  limits: { duration_seconds: [5, 10], quality_options: ['high'] },
});

const motion = route('motion', {
  duration_source: 'reference_video',
  required_fields: ['video_url', 'params.mode'],
  field_schema: {
    size: { default: '480P' },
    duration: {},
    sound: { type: 'boolean', default: true },
    'params.mode': { default: 'fast' },
  },
  enum_options: { size: ['480P', '720P'], 'params.mode': ['fast', 'fine'] },
  limits: { max_video_count: 1, duration_seconds: { min: 2, max: 30 } },
});

const clip = (seconds: number) =>
  node('video', {}, { url: 'https://cdn.test/a.mp4', duration_seconds: seconds });

test.each([
  [{ duration_seconds: { min: 5, max: 8 } }, { durations: [5, 6, 7, 8], counts: [1] }],
  [{ duration_seconds: { min: 4, max: 130 } }, { durations: [] }],
  [
    { duration_seconds: [5, 10, 7.5, 0], max_generate_count: 8 },
    { durations: [5, 10], counts: [1] },
  ],
  [{ max_generate_count: 2.5 }, { counts: [] }],
])('the limits %j of a classic video model offer %j', (limits, options) => {
  expect(modelOptionsFor(node('video'), { ...classic, limits }, '')).toMatchObject(options);
});

test("the workflow model's options follow its available workflows and the resolution", () => {
  const resolution_options = [
    { resolution: '1K', available: true, aspect_ratio_sizes: { '1:1': '1024x1024', '1:3': '688x2048' } },
    { resolution: '2K', available: true, aspect_ratio_sizes: { '1:1': '2048x2048', '1:3': '' } },
    { resolution: '4K', available: false },
  ];
  const workflows = [
    { id: 'poster', available: true, resolution_options },
    { id: 'multi_image', available: false },
  ];
  const model = route('image_gpt_2_5', { workflows, limits: { max_generate_count: 8 } });
  expect(modelOptionsFor(node('image'), model, '2K')).toEqual({
    resolutions: ['1K', '2K'],
    ratios: ['1:1'],
    counts: [1],
    durations: [],
  });
});

test('a video node gets no disabled, retired or superseded model', () => {
  const models = [
    route('video_omni'),
    route('video_google_omni'),
    route('off', { enabled: false }),
    route('video_replace_face'),
  ];
  expect(modelsForNode(node('video'), { video: { models } }).map(({ key }) => key)).toEqual([
    'video_google_omni',
  ]);
  expect(modelsForNode(node('video', { media_type: 'audio' }), { video: { models } })).toEqual([]);
});

test('switching models keeps only what the new one offers; keeping the model keeps everything', () => {
  const stored = {
    logical_model_key: 'motion',
    resolution: '2K',
    aspect_ratio: '7:3',
    sound: false,
    generate_count: 3,
  };
  const video = node('video', stored);
  expect(normalizeEditorState(video, [classic, motion])).toMatchObject({
    ...stored,
    params: { mode: 'fast' },
  });
  const switched = normalizeEditorState(video, [classic, motion], 'classic');
  expect(switched).toMatchObject({
    resolution: '2K',
    aspect_ratio: '1:1',
    duration_seconds: 5,
    generate_count: 1,
  });
  expect(switched).not.toHaveProperty('sound');
});

test("an image node does not return to the former model's size", () => {
  const before = node('image', { logical_model_key: 'other', size: '4K', resolution: '4K' });
  const saved = node('image', normalizeEditorState(before, [classic], 'classic'));
  expect(normalizeEditorState(saved, [classic]).resolution).toBe('720p');
});

const CLASSIC = { logical_model_key: 'classic', resolution: '2K', aspect_ratio: '1:1', duration_seconds: 5 };
const MOTION = { logical_model_key: 'motion' };

const build = (type: string, state: CanvasEditorState, sources: CanvasNode[] = [], prompt = '提示') =>
  buildRunEditorState(node(type), [classic, motion], formFromEditorState(state, prompt), sources);

test.each<[string, Parameters<typeof build>]>([
  ['当前画布尚未接入文本或音频生成', ['markdown', CLASSIC]],
  ['请选择服务端已启用的模型', ['image', { logical_model_key: 'gone' }]],
  ['请先填写生成指令或连接文字节点', ['image', CLASSIC, [node('markdown', {}, { markdown: ' ' })], ' ']],
  ['当前模型不支持所选规格，请重新选择', ['image', { ...CLASSIC, aspect_ratio: '7:3' }]],
  ['当前模型不支持所选图片画质', ['image', { ...CLASSIC, quality: 'low' }]],
  ['请选择服务端允许的视频时长', ['video', { ...CLASSIC, duration_seconds: 6 }]],
  ['当前模型未开放生成声音', ['video', { ...CLASSIC, generate_audio: true }]],
  ['请连接动作参考视频', ['video', MOTION]],
  ['参考视频数量超出限制：最多 1 个', ['video', MOTION, [clip(4), clip(4)]]],
  ['上游参考素材尚无可用云端地址，请先上传素材', ['video', MOTION, [node('video')]]],
  ['参考视频缺少有效真实时长，请重新上传素材', ['video', MOTION, [clip(0)]]],
  ['视频时长超出当前模型范围', ['video', MOTION, [clip(31)]]],
  ['当前模型不支持所选规格：params.mode', ['video', { ...MOTION, params: { mode: 'slow' } }, [clip(4)]]],
  ['sound 必须是布尔值', ['video', { ...MOTION, video_fields: { sound: 'true' } }, [clip(4)]]],
])('refuses: %s', (message, request) => {
  expect(() => build(...request)).toThrow(message);
});

test('valid requests are stored in the fields that the service reads', () => {
  const text = node('markdown', {}, { markdown: '卖点' });
  expect(build('image', { ...CLASSIC, quality: 'high' }, [text], ' ')).toMatchObject({
    message: '',
    size: '2K',
    quality: 'high',
  });
  expect(build('video', { ...MOTION, duration_seconds: 9 }, [clip(4.5)])).toEqual({
    logical_model_key: 'motion',
    message: '提示',
    generate_count: 1,
    duration_seconds: 4.5,
    resolution: '480P',
    aspect_ratio: '',
    sound: true,
    video_fields: { sound: true },
    params: { mode: 'fast' },
  });
});

test.each([
  [route('image_gpt_2_5'), '按服务端报价'],
  [route('a', { points_per_second: 2 }), '2 点/秒'],
  [route('a', { points_per_second: 0, charge_rule: '按 0.5 点/秒 计费，失败退回' }), '按 0.5 点/秒'],
  [route('a', { charge_rule: '按次计费' }), ''],
])('price label %#', (model, label) => {
  expect(modelPriceLabel(model)).toBe(label);
});
