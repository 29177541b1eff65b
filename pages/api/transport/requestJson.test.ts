import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ACCOUNT_QUOTA_CHANGED_EVENT } from '../quotaChange';
import { isGenerationPath, requestJson, unwrapEnvelope } from './requestJson';

const address = 'https://service.test/client/x';
const answered = (status: number, body: unknown) => ({
  ok: status >= 200 && status < 300,
  status,
  statusText: '',
  body: typeof body === 'string' ? body : JSON.stringify(body),
});
const unanswered = { ok: false, status: 0, statusText: 'network-error', body: '{"detail":"network_error"}' };

const apiRequest = vi.fn();
const pageFetch = vi.fn();

beforeEach(() => {
  apiRequest.mockReset();
  pageFetch.mockReset();
  vi.stubGlobal('orvanta', { apiRequest });
  vi.stubGlobal('fetch', pageFetch);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('an unanswered GET is retried once from the page', async () => {
  apiRequest.mockResolvedValue(unanswered);
  pageFetch.mockResolvedValue(new Response('{"code":0,"data":{"a":1}}'));
  expect(await requestJson(address)).toEqual({ a: 1 });
  expect([apiRequest.mock.calls.length, pageFetch.mock.calls.length]).toEqual([1, 1]);
});

test.each(['POST', 'PATCH', 'PUT', 'DELETE'])('a %s is never retried', async (method) => {
  const unknown = { status: 0, payload: { code: 'network_error' }, message: '服务器连接失败，请稍后重试' };
  apiRequest.mockResolvedValueOnce(unanswered).mockRejectedValueOnce(new TypeError('Failed to fetch'));
  await expect(requestJson(address, { method })).rejects.toMatchObject(unknown);
  await expect(requestJson(address, { method })).rejects.toMatchObject(unknown);
  expect(apiRequest).toHaveBeenCalledTimes(2);
  expect(pageFetch).not.toHaveBeenCalled();
});

test('a GET that timed out in the host is not retried', async () => {
  apiRequest.mockResolvedValue({ ok: false, status: 408, statusText: 'request-timeout', body: '{}' });
  await expect(requestJson(address)).rejects.toMatchObject({ name: 'TimeoutError', status: 0 });
  expect(pageFetch).not.toHaveBeenCalled();
});

test('a cancelled call is dropped, one that was cancelled before is never sent', async () => {
  const cancel = new AbortController();
  apiRequest.mockReturnValue(new Promise(() => {}));
  const call = requestJson(address, { method: 'POST', signal: cancel.signal });
  cancel.abort();
  await expect(call).rejects.toMatchObject({ name: 'AbortError', payload: { code: 'request_aborted' } });
  await expect(requestJson(address, { signal: cancel.signal })).rejects.toMatchObject({ name: 'AbortError' });
  expect(apiRequest).toHaveBeenCalledTimes(1);
});

test.each<[string, string, number | undefined, number | undefined]>([
  ['GET', 'https://service.test/client/generation/tasks/1', undefined, 30_000],
  ['GET', address, 5_000, 5_000],
  ['POST', 'https://service.test/client/generation/submit', undefined, 1_200_000],
  ['POST', 'https://service.test/client/generation-v2/submit', undefined, undefined],
  ['POST', 'https://service.test/client/tickets?from=/client/generation/', undefined, 60_000],
  ['POST', 'https://service.test/account/login', undefined, 60_000],
  ['PATCH', 'https://service.test/client/templates/1', undefined, 60_000],
  ['POST', 'https://service.test/client/canvas/1/duplicate', undefined, 60_000],
  ['POST', 'https://service.test/client/canvas/1/nodes/2/run', undefined, undefined],
])('%s %s, own limit %s: the limit is %s ms', async (method, url, timeoutMs, limit) => {
  vi.useFakeTimers();
  apiRequest.mockReturnValue(new Promise(() => {}));
  const outcome = requestJson(url, { method }, '', { timeoutMs }).catch((error) => error.name);
  expect(apiRequest.mock.calls[0]?.[0].timeoutMs).toBe(limit);
  await vi.advanceTimersByTimeAsync((limit ?? 10_000_000) - 1);
  expect(await Promise.race([outcome, 'waiting'])).toBe('waiting');
  if (!limit) return;
  await vi.advanceTimersByTimeAsync(1);
  expect(await outcome).toBe('TimeoutError');
});

test('a relative address can be a generation path too', () => {
  expect(isGenerationPath('/client/generation/quote')).toBe(true);
});

test.each([
  [204, '', 'invalid_json', '服务器响应格式异常，请稍后重试'],
  [502, '<html>', 'invalid_json', '生成服务暂时不可用，请稍后重试'],
])('an unreadable body of a %s answer', async (status, body, code, message) => {
  apiRequest.mockResolvedValue(answered(status, body));
  await expect(requestJson(address)).rejects.toMatchObject({ status, payload: { code }, message });
  expect(pageFetch).not.toHaveBeenCalled();
});

test('headers: JSON always, the login when there is one', async () => {
  apiRequest.mockResolvedValue(answered(200, {}));
  await requestJson(address, { headers: { 'X-Own': '1', 'Content-Type': 'text/plain' } }, 'secret');
  await requestJson(address);
  expect(apiRequest.mock.calls.map(([call]) => call.headers)).toEqual([
    { 'x-own': '1', 'content-type': 'application/json', authorization: 'Bearer secret' },
    { 'content-type': 'application/json' },
  ]);
});

test.each<[unknown, unknown]>([
  [
    { code: 0, data: null },
    { code: 0, data: null },
  ],
  [{ code: '200', data: { a: 1 } }, { a: 1 }],
  [[{ code: 500 }], [{ code: 500 }]],
  [
    { code: 500, task_id: 't1', allowed: true, data: { points: 1 } },
    { code: 500, task_id: 't1', allowed: true, data: { points: 1 }, points: 1 },
  ],
  [
    { code: 500, data: { taskId: 't1', status: 1 } },
    { code: 500, data: { taskId: 't1', status: 1 }, taskId: 't1', status: 1 },
  ],
])('the envelope %j holds %j', (reply, result) => {
  expect(unwrapEnvelope(reply)).toEqual(result);
});

test.each([
  { code: 500, message: '没有找到' },
  { code: 500, task_id: 't1' },
  { code: null, data: { a: 1 } },
  { code: ' 0 ' },
  { code: 'OK' },
])('the envelope %j is a refusal', (reply) => {
  expect(() => unwrapEnvelope(reply)).toThrow(expect.objectContaining({ status: 200, payload: reply }));
});

test.each<[string, unknown, number]>([
  ['POST', { status: 'submitted', charged_points: '0.5' }, 1],
  ['POST', { code: 500, data: { chargedPoints: 2 } }, 1],
  ['POST', { status: 'refunded', charged_points: 3 }, 0],
  ['POST', { charged_points: 'many' }, 0],
  ['GET', { charged_points: 3 }, 0],
])('%s answered with %j: the balance changed %s times', async (method, reply, times) => {
  const dispatchEvent = vi.fn();
  vi.stubGlobal('dispatchEvent', dispatchEvent);
  apiRequest.mockResolvedValue(answered(200, reply));
  await requestJson(address, { method }).catch(() => {});
  expect(dispatchEvent.mock.calls.map(([event]) => event.type)).toEqual(
    Array(times).fill(ACCOUNT_QUOTA_CHANGED_EVENT),
  );
});

test('a refusal for want of points refreshes the balance', async () => {
  const dispatchEvent = vi.fn();
  vi.stubGlobal('dispatchEvent', dispatchEvent);
  apiRequest.mockResolvedValue(answered(402, { detail: '余额不足' }));
  await expect(requestJson(address, { method: 'POST' }, 'token')).rejects.toThrow();
  expect(dispatchEvent).toHaveBeenCalledTimes(1);
  // The refresh itself is a GET, and must not cause another. Quotes are asked for while the user types.
  await expect(requestJson(address, {}, 'token')).rejects.toThrow();
  await expect(requestJson(`${address}/quote`, { method: 'POST' }, 'token')).rejects.toThrow();
  expect(dispatchEvent).toHaveBeenCalledTimes(1);
});
