/*
 * Covers two families of video jobs. Tool jobs are parsed strictly and refused with a code, while
 * the others are read as they come and turned into a card. Most rows change a few fields of a
 * valid job, so that the result can be traced to that change.
 */
import { expect, test } from 'vitest';
import { isVideoJobDeliverable, videoJobView } from './videoJob';
import {
  parseVideoToolHistory,
  parseVideoToolJob,
  videoToolJobNeedsSync,
  videoToolJobStatusText,
  videoToolOutputs,
  videoToolQuoteFor,
} from './videoToolJob';

const url = 'https://cdn.example.com/a.mp4';
/**
 * `changes` is spread last, so a row can replace any default. The default job has succeeded but
 * has no address or outputs; a row that needs them must add them.
 */
const aJob = (changes: object = {}) => ({
  job_id: 'job_1',
  client_request_id: 'r:1',
  preparation_id: 'p-1',
  tool: 'enhance_fast',
  resolution: '1080p',
  status: 'succeeded',
  ...changes,
});

// The text '200' isn't accepted for the number. 'job_2' is well formed but isn't the job asked
// for, hence its separate code. 'toString' exists on every plain object by inheritance, so a
// careless lookup of the tool's name would find it. The amounts have nine decimals and a value
// above a billion.
test.each([
  [{ code: '200', data: aJob() }, 'invalid_tool_envelope'],
  [aJob({ job_id: '_1' }), 'invalid_task_identity'],
  [aJob({ client_request_id: 'a'.repeat(201) }), 'invalid_task_identity'],
  [aJob({ job_id: 'job_2' }), 'task_identity_mismatch'],
  [aJob({ tool: 'toString' }), 'invalid_tool'],
  [aJob({ status: 'done' }), 'invalid_task_status'],
  [aJob({ metadata: { width: 0 } }), 'invalid_metadata'],
  [aJob({ charged_points: '12.345678901' }), 'invalid_task_amount'],
  [aJob({ charged_points: 1_000_000_000.5 }), 'invalid_task_amount'],
])('%j is refused with %s', (reply, code) => {
  // An Error object makes `toThrow` compare the whole message, where a string would match a part
  // of it.
  expect(() => parseVideoToolJob(reply, { jobId: 'job_1' })).toThrow(new Error(code));
});

const voice = { kind: 'voice', label: '人声', url };
const background = { kind: 'background', label: '背景音', url };
// `video_url` gives an output only when there is no list of outputs. The private address gives
// none, so that job still needs a sync although it has succeeded. Voice separation is complete
// only with both tracks, and the voice comes first whatever order they arrive in.
test.each([
  [{ video_url: url }, ['处理后视频'], false, '已完成'],
  [{ video_url: url, outputs: [{ kind: 'video', label: '高清', url }] }, ['高清'], false, '已完成'],
  [{ video_url: 'https://10.0.0.1/a.mp4' }, [], true, '结果同步中'],
  [{ tool: 'separate_voice', outputs: [background, voice] }, ['人声', '背景音'], false, '已完成'],
  [{ tool: 'separate_voice', video_url: url, outputs: [voice] }, ['人声'], true, '结果同步中'],
  [{ status: 'manual_review', video_url: url }, [], true, '后台处理中'],
  [{ status: 'failed' }, [], false, '处理失败'],
])('a job with %j gives %j', (changes, labels, needsSync, text) => {
  const job = parseVideoToolJob({ code: 200, data: aJob(changes) });
  expect(videoToolOutputs(job).map(({ label }) => label)).toEqual(labels);
  expect([videoToolJobNeedsSync(job), videoToolJobStatusText(job)]).toEqual([needsSync, text]);
});

test('a history page has a cursor only when it has items', () => {
  expect(parseVideoToolHistory({ items: [aJob({ charged_points: 5 })], next_cursor: 3 })).toMatchObject({
    items: [{ charged_points: '5' }],
    next_cursor: 3,
  });
  // A valid cursor without items is dropped, but an invalid one is refused even then.
  expect(parseVideoToolHistory({ items: [], next_cursor: 3 }).next_cursor).toBeNull();
  expect(() => parseVideoToolHistory({ items: [], next_cursor: 0 })).toThrow('invalid_history_cursor');
  expect(() => parseVideoToolHistory({})).toThrow(new Error('invalid_history'));
});

test('only a ready preparation has quotes', () => {
  const quotes = ['1080p', '4k'].map((resolution) => ({ tool: 'enhance_fast', resolution }));
  // `toBe` asks for the very object from the list, not an equal copy.
  expect(videoToolQuoteFor({ status: 'ready', quotes }, 'enhance_fast', '4k')).toBe(quotes[1]);
  expect(videoToolQuoteFor({ status: 'queued', quotes }, 'enhance_fast', '4k')).toBeNull();
});

// The address defaults to a good one, so the third row shows that a pending delivery alone holds
// the video back. In the fourth, the login inside the address does.
test.each([
  [{ status: 'succeeded' }, true, '视频已生成。'],
  [{ status: 'failed', recovered_result: true }, true, '视频已生成。'],
  [{ status: 'succeeded', delivery_status: 'pending' }, false, '下载链接准备中'],
  [{ status: 'succeeded', video_url: 'https://a:b@cdn.example.com/a.mp4' }, false, '下载链接准备中'],
  [{ status: 'failed', message: '内容未通过审核' }, false, '内容未通过审核'],
  [{ status: 'failed', message: '上游线路异常' }, false, '视频生成失败，请稍后重试'],
  [{ status: 'submission_uncertain', success: false }, false, '视频服务暂时不可用'],
  [{ status: 'processing' }, false, '正在生成，请稍候。'],
])('a video job with %j is deliverable: %s', (changes, deliverable, message) => {
  const job = { video_url: url, ...changes };
  expect(isVideoJobDeliverable(job)).toBe(deliverable);
  // Some messages go on after the expected words, so only a part is compared.
  expect(videoJobView({ jobId: 'j' }, job).message).toContain(message);
});
