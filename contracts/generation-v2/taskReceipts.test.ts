/*
 * Checks how quotes, task replies and terminal receipts are accepted or refused, and how query
 * paths and error codes are formed. The builders below make a valid quote or reply, and most cases
 * change just the part under test. Refusals are compared by message, so a case also shows which
 * check stopped the value.
 */
import { describe, expect, test } from 'vitest';
import { buildGenerationV2Body } from './buildGenerationV2Body';
import {
  assertGenerationV2Quote,
  assertGenerationV2Task,
  assertGenerationV2TerminalReceipt,
  buildGenerationV2TerminalReceipt,
  generationV2ErrorCode,
  generationV2QueryPath,
  generationV2TerminalReceiptHasResults,
} from './taskReceipts';

/**
 * Four outputs are asked for, so the valid quote and reply below list four as well.
 */
const image = buildGenerationV2Body({
  model: 'image_gpt_2_5',
  business_mode: 'domestic',
  workspace: 'multi_image',
  client_request_id: 'request-1',
  prompt: '四种角度',
  output_count: 4,
});
const video = buildGenerationV2Body(
  { model: 'video_minimax_h3', business_mode: 'cross', workspace: 'video', prompt: '海边', duration: 6 },
  'quote',
);

/**
 * The fingerprint is 'a0' 32 times, which gives the 64 hexadecimal characters that the input
 * schema asks for. The normalized parameters are the default canvas, as the request names none.
 */
const aQuote = (changes = {}) => ({
  success: true,
  model_id: 'image_gpt_2_5',
  output_count: 4,
  estimated_points: '4.00',
  quote_fingerprint: 'a0'.repeat(32),
  currency: 'points',
  price_source: 'server',
  normalized_parameters: { resolution: '1K', aspect_ratio: '1:1', aspectRatio: '1024x1024' },
  ...changes,
});
/**
 * The price follows from the video request: 6 seconds at 1.00 point each make 6.00.
 */
const aVideoQuote = (changes = {}) =>
  aQuote({
    model_id: 'video_minimax_h3',
    output_count: 1,
    estimated_points: '6.00',
    billable_seconds: '6',
    points_per_second: '1.00',
    ...changes,
  });

const url = (index: number) => `https://files.example.com/${index}.png`;
const done = (index: number) => ({ index, status: 'completed', result_url: url(index) });
/**
 * Carries no result_url, since a failed output that has one is refused.
 */
const failed = (index: number) => ({ index, status: 'failed', error_code: 'UPSTREAM' });
/**
 * The first argument replaces fields of the reply, the second fields inside its data. The status
 * is told twice, as a word and as a number: 2 goes with completed, 3 with failed and 1 with
 * running. A case that changes one must change the other, unless the contradiction is what it
 * tests.
 */
const aReply = (changes = {}, data = {}) => ({
  success: true,
  model_id: 'image_gpt_2_5',
  client_request_id: 'request-1',
  task_id: 'v2_1',
  query_path: '/client/generation-v2/tasks/v2_1',
  output_count: 4,
  status: 'completed',
  terminal: true,
  charged_points: '3.00',
  data: { status: 2, result_urls: [0, 1, 2, 3].map(url), outputs: [0, 1, 2, 3].map(done), ...data },
  ...changes,
});

describe('a quote', () => {
  test('is accepted when it prices the request', () => {
    const quote = aQuote();
    // toBe asks for the same object, so the check must hand back the quote itself and not a copy.
    expect(assertGenerationV2Quote(quote, image)).toBe(quote);
    expect(assertGenerationV2Quote(aVideoQuote(), video).estimated_points).toBe('6.00');
  });

  const incomplete = '服务器报价不完整或与本次参数不一致，尚未提交；请重新点击生成或继续原请求';
  const otherPicture = '服务器报价参数与本次图片请求不一致，尚未提交生成';
  const foreign = '服务器报价包含非本次请求的业务上下文，尚未提交生成';
  const unfair = '本次视频生成的费用校验未通过，请重新点击生成';
  // The message tells the checks apart: a wrong canvas passes the general checks on count, price
  // and fingerprint and is stopped by the comparison of parameters.
  test.each([
    ['another count', image, aQuote({ output_count: 1 }), incomplete],
    ['a negative price', image, aQuote({ estimated_points: -1 }), incomplete],
    ['a price with an exponent', image, aQuote({ estimated_points: '1e2' }), incomplete],
    ['a short fingerprint', image, aQuote({ quote_fingerprint: 'a0' }), incomplete],
    ['no reply at all', image, null, incomplete],
    [
      'a changed canvas',
      image,
      aQuote({ normalized_parameters: { resolution: '1K', aspect_ratio: '1:1', aspectRatio: '1280x720' } }),
      otherPicture,
    ],
    ['an account of somebody else', image, aQuote({ business_context: null }), foreign],
    ['a higher video price', video, aVideoQuote({ points_per_second: 2 }), unfair],
    ['a longer video', video, aVideoQuote({ billable_seconds: 7 }), unfair],
  ])('is refused for %s', (_, request, quote, message) => {
    // A string given to toThrow needs to be only part of the message, which is why some
    // expectations in this file are shorter than others.
    expect(() => assertGenerationV2Quote(quote, request)).toThrow(message);
  });
});

describe('a task reply', () => {
  const identity = '专用任务响应不完整或身份不一致，请保留原请求标识并恢复查询；不要重新生成';
  const unsynced = '任务状态暂未同步';
  // The case of another task changes the id and the path together, so the reply agrees with itself
  // and differs only from the expected 'v2_1'. The next case changes the path alone.
  test.each([
    ['another request id', aReply({ client_request_id: 'request-2' }), identity],
    ['another task', aReply({ task_id: 'v2_2', query_path: '/client/generation-v2/tasks/v2_2' }), identity],
    ['the query path of another task', aReply({ query_path: '/client/generation-v2/tasks/v2_2' }), identity],
    ['an older task id', aReply({ task_id: 'image_1' }), '专用任务标识无效，不能改用旧查询接口'],
    ['a status that contradicts itself', aReply({}, { status: 1 }), unsynced],
    ['an unknown status', aReply({ status: 'paused', terminal: false }, { status: 0 }), unsynced],
  ])('is refused for %s', (_, reply, message) => {
    expect(() => assertGenerationV2Task(reply, 'v2_1', 'image_gpt_2_5', 'request-1')).toThrow(message);
  });

  test('may still wait for a review', () => {
    const reply = aReply({ status: 'needs_review', terminal: false }, { status: 0 });
    // The expected task, model and request id are left out here, so the check must work without
    // them.
    expect(assertGenerationV2Task(reply).status).toBe('needs_review');
  });
});

describe('a terminal receipt', () => {
  const build = (reply: unknown, request = image) => buildGenerationV2TerminalReceipt(reply, request, 'v2_1');

  test('keeps each result at its output', () => {
    // The outputs come shuffled and one has an extra width. The receipt must sort them by index
    // and drop the unknown field; the failed output 3 stays listed but adds no address.
    const outputs = [{ ...done(2), width: 1024 }, done(0), failed(3), done(1)];
    const receipt = build(aReply({ partial_success: true }, { result_urls: [0, 1, 2].map(url), outputs }));
    expect(receipt.data.outputs).toEqual([done(0), done(1), done(2), failed(3)]);
    expect(receipt.data.result_urls).toEqual([0, 1, 2].map(url));
    expect(receipt.charged_points).toBe('3.00');
    expect(generationV2TerminalReceiptHasResults(receipt)).toBe(true);
  });

  // A completed task without all its addresses is still worth another query, while a failed one is
  // settled although it has no results.
  test.each([
    ['no results yet', aReply({}, { result_urls: [], outputs: undefined }), false],
    [
      'an output without its address',
      aReply({}, { result_urls: [], outputs: [{ index: 0, status: 'completed' }, ...[1, 2, 3].map(done)] }),
      false,
    ],
    ['a failure', aReply({ status: 'failed' }, { status: 3, result_urls: [], outputs: undefined }), true],
  ])('with %s: is anything left to query?', (_, reply, isSettled) => {
    expect(generationV2TerminalReceiptHasResults(build(reply))).toBe(isSettled);
  });

  // The outputs key is passed even when undefined, which overrides the four finished outputs that
  // aReply would put there.
  const results = (result_urls: unknown, outputs?: unknown, changes = {}) =>
    aReply(changes, { result_urls, outputs });
  // Keeps the four finished outputs of aReply unless the case replaces them; the case of a good
  // output in a failed task depends on that.
  const asFailed = (data: object) => aReply({ status: 'failed' }, { status: 3, ...data });
  // The order of the checks in receiptResults decides the message. A failed task with one address
  // but no outputs is stopped for its missing index, because four were asked for, before the check
  // on failed results is reached.
  test.each([
    [
      'a running task',
      aReply({ status: 'running', terminal: false }, { status: 1 }),
      '终态凭据与原输出任务不一致',
    ],
    [
      'a missing output',
      results([0, 1, 2].map(url), [0, 1, 2].map(done)),
      '终态凭据必须保留完整的原输出索引',
    ],
    ['results without an index', results([0, 1].map(url)), '终态凭据必须保留完整的原输出索引'],
    ['more results than asked for', results([0, 1, 2, 3, 4].map(url)), '终态凭据结果数量无效'],
    [
      'results in another order',
      results([1, 0, 2, 3].map(url), [0, 1, 2, 3].map(done)),
      '终态凭据结果与原索引不一致',
    ],
    ['an output told twice', results([], [done(1), done(1)]), '终态凭据输出索引或状态无效'],
    ['a hidden failure', results([], [done(0), done(1), done(2), failed(3)]), '部分失败不能标记为全部完成'],
    [
      'a result of a failed output',
      results([], [{ ...done(0), status: 'failed' }]),
      '失败输出不能作为可保存结果',
    ],
    ['a local file as result', results(['file:///etc/passwd']), '素材必须为已上传的无凭据 HTTP/HTTPS 地址'],
    [
      'a failed task with a result',
      asFailed({ result_urls: [url(0)], outputs: undefined }),
      '终态凭据必须保留完整的原输出索引',
    ],
    ['a failed task with a good output', asFailed({ result_urls: [] }), '失败凭据不能包含成功输出'],
    ['a charge that is no amount', aReply({ charged_points: '3点' }), '终态凭据点数格式无效'],
  ])('is refused for %s', (_, reply, message) => {
    expect(() => build(reply)).toThrow(message);
  });

  test('a null counts as a field that is left out', () => {
    const empty = { output_count: null, charged_points: null, partial_success: null };
    const outputs = [0, 1, 2, 3].map(done);
    // The reply has nulls on one side and its defaults or undefined on the other, and both must
    // give equal receipts.
    expect(build(aReply(empty, { outputs }))).toEqual(build(aReply({ charged_points: undefined })));
    // With result_urls null the addresses come from the outputs alone. Output 0 failed and its
    // null address counts as absent, so those of 1, 2 and 3 remain.
    const receipt = build(
      aReply(
        { partial_success: true },
        { result_urls: null, outputs: [...outputs.slice(1), { ...failed(0), result_url: null }] },
      ),
    );
    expect(receipt.data.result_urls).toEqual([1, 2, 3].map(url));
    expect(
      build(aReply({ output_count: 1 }, { result_urls: [url(0)], outputs: null }), single).data.outputs,
    ).toBe(undefined);
  });

  // The test above uses this constant too. That works because test bodies run after the whole
  // describe callback has finished.
  const single = { ...image, output_count: 1 };
  test('with one output needs no index, and never holds a failed result', () => {
    const reply = results([url(0)], undefined, { output_count: 1 });
    expect(generationV2TerminalReceiptHasResults(build(reply, single))).toBe(true);
    // With a count of 1 the missing index is no obstacle, so this reaches the last check of
    // receiptResults.
    const failure = { ...reply, status: 'failed', data: { ...reply.data, status: 3 } };
    expect(() => build(failure, single)).toThrow('失败凭据不能保存结果');
  });

  test.each([
    ['another version', { receipt_version: 2 }, '本地终态凭据版本或输出身份无效'],
    ['another count', { output_count: 1 }, '本地终态凭据版本或输出身份无效'],
    ['a field more', { prompt: '' }, '图片/视频请求含未登记或服务端保留字段，请重新获取生成参数'],
    ['no results', { data: [] }, '本地终态凭据缺少结果'],
    ['another request', { client_request_id: 'request-2' }, '身份不一致'],
  ])('read back with %s is refused', (_, changes, message) => {
    // The changes are made to a finished receipt, not to a reply, as if it had been altered in
    // storage.
    const stored = { ...build(aReply()), ...changes };
    expect(() => assertGenerationV2TerminalReceipt(stored, image, 'v2_1')).toThrow(message);
  });
});

test('a task id becomes one part of its query path', () => {
  // The slash and the question mark must be escaped, or they would split the path or start a
  // query; 你 becomes its three UTF-8 bytes.
  expect(generationV2QueryPath('v2_a/b?你')).toBe('/client/generation-v2/tasks/v2_a%2Fb%3F%E4%BD%A0');
  // Covers a bare prefix, a space, a control character, a lone surrogate, a missing prefix and a
  // number. The surrogate has to be caught with the rest, because encodeURIComponent throws a
  // URIError on it.
  for (const id of ['v2_', 'v2_a b', 'v2_a\x7f', 'v2_\ud800', 'task', 7]) {
    expect(() => generationV2QueryPath(id)).toThrow('专用任务标识无效');
  }
});

// A code on the error itself wins over the one in its payload, and the result is in capitals.
// Plain strings, as the error or as its payload, give an empty code.
test.each([
  [{ error_code: 'quote_changed', payload: { error_code: 'other' } }, 'QUOTE_CHANGED'],
  [Object.assign(new Error('409'), { payload: { error_code: 'quote_changed' } }), 'QUOTE_CHANGED'],
  [{ payload: { detail: { error_code: 'QUOTE_CHANGED' } } }, 'QUOTE_CHANGED'],
  [{ payload: 'QUOTE_CHANGED' }, ''],
  ['QUOTE_CHANGED', ''],
])('the error code of %j', (error, code) => {
  expect(generationV2ErrorCode(error)).toBe(code);
});
