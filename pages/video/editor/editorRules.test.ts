import { expect, test } from 'vitest';
import { cropForRatio, dragCrop, dragRange } from './dragRules';
import type { Edit, EditorTrack } from './EditorProject';
import { exportSegments, exportSummary, outputSize } from './exportSettings';
import { replaceRetakeRange } from './trackEdits';

const S = 1_000_000;
const PORTRAIT = { width: 1080, height: 1920 };
const clip = { id: 'c', name: '开场', sourceInUs: 0, sourceOutUs: 10 * S };
const tracks: EditorTrack[] = [
  { id: 'v', type: 'video', clips: [clip] },
  { id: 'a', type: 'audio', clips: [{ ...clip, id: 's' }] },
];

test.each([
  ['start', 99, [7.5, 8]],
  ['start', -99, [0, 8]],
  ['end', -99, [2, 2.5]],
  ['end', 99, [2, 10]],
  ['range', 99, [4, 10]],
  ['range', -99, [0, 6]],
] as const)('the %s grip dragged by %d s stops at %j', (grip, seconds, expected) => {
  const limits = { minimumDurationUs: S / 2, durationUs: 10 * S };
  const range = dragRange({ sourceInUs: 2 * S, sourceOutUs: 8 * S }, grip, seconds * S, limits);
  expect([range.sourceInUs / S, range.sourceOutUs / S]).toEqual(expected);
});

test.each([
  ['w', [0.73, 0.25, 0.02, 0.5]],
  ['se', [0.25, 0.25, 0.75, 0.75]],
  ['n', [0.25, 0.73, 0.5, 0.02]],
  ['move', [0.5, 0.5, 0.5, 0.5]],
] as const)('the crop grip %s dragged beyond the corner leaves %j', (grip, expected) => {
  const rect = dragCrop({ x: 0.25, y: 0.25, width: 0.5, height: 0.5 }, grip, { x: 2, y: 2 });
  expect(Object.values(rect)).toEqual(expected.map((value) => expect.closeTo(value)));
});

test.each([
  [Infinity, 23, true, '1080×1920 · 10.0s · 约 5.4 MB'],
  [1280, 23, true, '720×1280 · 10.0s · 约 2.5 MB'],
  [Infinity, 18, true, '1080×1920 · 10.0s · 约 6.9 MB'],
  [Infinity, 28, false, '1080×1920 · 10.0s · 约 4.3 MB'],
])('longest side %d, quality %d, sound %s: %s', (side, crf, includeAudio, summary) => {
  expect(exportSummary({ ...outputSize(PORTRAIT, side), fps: 30, crf, includeAudio }, 10 * S)).toBe(summary);
});

test('only the timeline exports clips, and only those of video tracks', () => {
  const edit: Edit = { tracks, sourceInUs: S, sourceOutUs: 2 * S, crop: cropForRatio('1:1', 1080, 1920) };
  const crop = { x: 0, y: 420, width: 1080, height: 1080 };
  expect(exportSegments(edit, PORTRAIT, true)).toMatchObject([{ sourceOutUs: 10 * S, crop }]);
  expect(exportSegments(edit, PORTRAIT, false)).toMatchObject([{ sourceInUs: S, sourceOutUs: 2 * S }]);
  expect(exportSegments({ ...edit, tracks: tracks.slice(1) }, PORTRAIT, true)).toMatchObject([
    { sourceInUs: S },
  ]);
});

test('a retake replaces the middle of a video clip and leaves the sound', () => {
  const [video, audio] = replaceRetakeRange(tracks, { startUs: 2 * S, endUs: 5 * S });
  expect(video?.clips).toMatchObject([
    { id: 'c-pre', sourceOutUs: 2 * S },
    { name: '开场（重拍）', sourceInUs: 0, sourceOutUs: 3 * S },
    { id: 'c-post', sourceInUs: 5 * S },
  ]);
  expect(audio).toBe(tracks[1]);
});
