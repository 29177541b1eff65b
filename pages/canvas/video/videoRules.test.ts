import { expect, test } from 'vitest';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { aNode } from '../editor/testing/openTestEditor';
import { type ConcatClip, validateConcatParams } from './concatParams';
import { planDerivedNodes } from './derivativeSpec';

const video = (id: string, duration_seconds?: number, more = {}) =>
  aNode(id, 0, 0, {
    type: 'video',
    current_payload: { download_url: 'https://files.test/a.mp4', attributes: { duration_seconds }, ...more },
  });
const nodes = [
  video('ten', 10),
  video('long', 91),
  video('unknown'),
  video('sound', 10, { mime_type: 'Audio/mp3' }),
];
const clip = (source_node_id: string, start_seconds?: number, end_seconds?: number): ConcatClip => ({
  source_node_id,
  start_seconds,
  end_seconds,
});

test.each([
  [clip('ten'), 2.5, '转场时长必须在 0–2 秒之间'],
  [clip('ten'), Number.NaN, '转场时长必须是非负有限数字'],
  [clip('ten', -1), 0, '片段 1 开始时间必须是非负有限数字'],
  [clip('ten', 4, 4), 0, '片段 1 结束时间必须大于开始时间'],
  [clip('ten', 4, 12), 0, '片段 1 超出视频时长'],
  [clip('ten', 10), 0, '片段 1 超出视频时长'],
  [clip('ten', 0, 2), 1, '转场必须小于片段 1 时长的一半'],
  [clip('sound'), 0, '所选视频素材已不可用，请重新选择'],
  [clip('long'), 1, '拼接总时长不能超过 180 秒'],
  [clip('long'), 2, ''],
  [clip('unknown', 500), 2, ''],
])('%j before a 91 s clip, transition %d: %s', (first, transition_seconds, message) => {
  const validate = () => validateConcatParams({ clips: [first, clip('long')], transition_seconds }, nodes);
  if (message) expect(validate).toThrow(message);
  else validate();
});

test.each([
  [{}, '分镜-逐秒拆分', 1, 30],
  [{ split_strategy: 'core_keyframes', max_grid_images: 12, max_keyframes: -5 }, '分镜-关键帧', 8, 1],
  [{ split_strategy: 'edit_cuts', max_grid_images: 5, max_keyframes: 45 }, '分镜-剪辑切点', 1, 30],
  [{ split_strategy: 'complete_shots', max_grid_images: 5 }, '分镜-完整镜头', 1, 60],
])('keyframes asked with %j', (params, title, max_grid_images, max_keyframes) => {
  const planned = planDerivedNodes(video('ten'), 'video_keyframe_grid', params, []);
  expect(planned).toHaveLength(max_grid_images);
  expect(planned[0]?.fields).toMatchObject({
    title,
    editor_state: { canvas_derivative_spec: { params: { max_grid_images, max_keyframes } } },
  });
});

test('derived cards stand right of their video, below those that are there', () => {
  const source = video('ten');
  const places = (others: CanvasNode[]) =>
    planDerivedNodes(source, 'video_keyframe_grid', { max_grid_images: 2 }, [source, ...others]).map(
      ({ position }) => position,
    );
  expect(places([])).toEqual([
    { x: 440, y: 0 },
    { x: 440, y: 248 },
  ]);
  expect(places([aNode('script', 440, 248)])).toEqual([
    { x: 440, y: 496 },
    { x: 440, y: 744 },
  ]);
});
