/*
 * Checks how replies and errors about image sets are read, mostly with tables that pair an input
 * with its expected outcome. The analysis tests share `asked`, a request for two images, and build
 * replies with `analysis`; the image tests map each reply for images 1 and 2. The last table runs
 * thrown errors and failed replies through both the message and the retry decision.
 */
import { expect, test } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { transportError } from '../../../contracts/errors/transportError';
import { mapSetItemResults } from './mapSetItemResults';
import { readSetAnalysis, setAnalysisSnapshot } from './readSetAnalysis';
import { isRetryableSetFailure, setFailureMessage } from './setFailureMessage';
import { isFailedSetReply, isTerminalSetReply } from './setReplies';

const asked = { mode: 'main_image_set', imageCount: 2, references: ['@图片1'], outputRatio: '1:1' } as const;
/**
 * Puts the id and the items under `data.result`, the innermost record and the first one the
 * readers look at.
 */
const analysis = (...items: object[]) => ({ code: 200, data: { result: { analysisId: 'a1', items } } });

// The inner "done" outranks the outer "failed" in the first row. A partial failure is finished but
// not failed, and `success: false` marks a failure without making the reply terminal.
test.each([
  [{ status: 'failed', data: { result: { status: 'done' } } }, true, false],
  [{ status: 'Partial-Failed' }, true, false],
  [{ data: { task_status: '已取消' } }, true, true],
  [{ status: 'running', data: { success: false } }, false, true],
  [null, false, false],
])('%j is terminal: %s, failed: %s', (reply, isTerminal, isFailed) => {
  expect([isTerminalSetReply(reply), isFailedSetReply(reply)]).toEqual([isTerminal, isFailed]);
});

test('an analysis is numbered, completed from the request and cleared of ratios, also after it was stored', () => {
  const reply = analysis(
    { positivePrompt: '采用 3:4 构图，商品居中', references: [] },
    { prompt: '白底', ratio: '4:5' },
  );
  const items = [
    { index: 1, image_type: '标准主图', ratio: '1:1', prompt: '商品居中', references: [] },
    { index: 2, image_type: '细节主图', ratio: '4:5', prompt: '白底' },
  ];
  expect(readSetAnalysis(reply, asked)).toMatchObject({ analysis_id: 'a1', items });
  // `toMatchObject` passes over fields the expected item doesn't name, so the references filled in
  // from the request are compared here.
  expect(readSetAnalysis(reply, asked).items[1]?.references).toEqual(['@图片1']);
  // The trip through JSON drops the undefined indexes, so the numbers must come from the positions
  // again.
  expect(readSetAnalysis(JSON.parse(JSON.stringify(setAnalysisSnapshot(reply))), asked)).toMatchObject({
    items,
  });
});

// In the fourth row the second prompt holds nothing but a ratio; stripping it leaves one usable
// prompt for two images.
test.each([
  [analysis({ prompt: '白底' }, { prompt: 'Asset type: poster' }), '分析内容不完整'],
  [{ items: [{ prompt: '白底' }, { prompt: '场景' }] }, '分析结果暂无法确认'],
  [analysis({ prompt: ' ' }), '未收到逐图提示词'],
  [analysis({ prompt: '白底' }, { prompt: '4:5 竖版，' }), '数量或索引'],
  [analysis({ index: 1, prompt: '白底' }, { index: 3, prompt: '场景' }), '数量或索引'],
])('the analysis %j is refused', (reply, message) => {
  expect(() => readSetAnalysis(reply, asked)).toThrow(message);
});

const url = 'https://files.test/1.jpg';
const outputs = [{ index: 0, status: 'completed', result_url: url }];
// A local path isn't accepted as a result, and a failed set fails its images even where a URL came
// along. In the last row output 0 belongs to image 1, and the terminal receipt fails image 2,
// which has no output.
test.each([
  [
    { status: 'success', items: [{ index: 1, image_url: url }] },
    ['succeeded', '第 2 张：服务端未返回该图片结果'],
  ],
  [
    { status: 'success', items: [{ index: 1, url: 'C:\\1.jpg' }] },
    ['第 1 张：服务端未返回该图片结果', '第 2 张：服务端未返回该图片结果'],
  ],
  [{ status: '排队中' }, ['queued', 'queued']],
  [{ status: 'running', result_urls: [url] }, ['succeeded', 'running']],
  [
    { status: 'failed', message: '图片格式不支持', result_urls: [url] },
    ['第 1 张：图片格式不支持', '第 2 张：图片格式不支持'],
  ],
  [
    { model_id: 'image_gpt_2_5', terminal: true, data: { outputs } },
    ['succeeded', '第 2 张：服务端未生成有效结果'],
  ],
])('the images of %j', (reply, expected) => {
  const results = Object.values(mapSetItemResults(reply, [{ index: 1 }, { index: 2 }]));
  // The error stands in for the status where there is one, so a single list checks both.
  expect(results.map(({ status, error }) => error ?? status)).toEqual(expected);
});

// The reply saying "余额不足" has no HTTP status and reaches `points` by its words alone. The
// subaccount row has the same status 402 as the first but keeps its own wording.
test.each([
  [new ApiRequestError(402, {}), '积分不足，请充值或续费后重试。', 'points', false],
  [{ status: 'failed', message: '余额不足' }, '积分不足，请充值或续费后重试。', 'points', false],
  [new ApiRequestError(402, { detail: '子账号额度不足' }), '子账号额度不足', 'points', false],
  [new ApiRequestError(403, {}), '权限不足，当前账号暂不能使用该功能。', 'refused', false],
  [
    transportError('request_timeout'),
    '服务响应超时，任务可能仍在后台处理中，请到任务记录查看。',
    'timeout',
    true,
  ],
  [
    transportError('network_error'),
    '网络故障，任务可能仍在后台处理中，客户端不会重复提交。',
    'offline',
    true,
  ],
  [new ApiRequestError(401, {}), '登录状态已失效，请重新登录后重试', 'expired', false],
  [{ status: 'failed', error_message: '参考图片格式不支持' }, '参考图片格式不支持', 'other', false],
])('the failure %s', (error, text, reason, isRetryable) => {
  expect(setFailureMessage(error)).toMatchObject({ text, reason });
  expect(isRetryableSetFailure(error)).toBe(isRetryable);
});
