import { afterEach, expect, test, vi } from 'vitest';
import { isUnknownSubmitOutcome } from '../../../contracts/errors/unknownOutcome';
import { createApiClient } from '../ApiClient';
import { fakeService, SERVICE } from '../testing/fakeService';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const client = createApiClient({ baseUrl: SERVICE, accessToken: 'mine' });
const SUBMIT = 'POST /client/generation/submit';
const POSTER = {
  model: 'image_gpt',
  workspace: 'poster',
  output_count: 1,
  client_request_id: 'r1',
  prompt: '杯子',
};
const V2_POSTER = {
  model: 'image_gpt_2_5',
  business_mode: 'domestic',
  workspace: 'poster',
  client_request_id: 'r1',
  prompt: '杯子',
  output_count: 1,
  aspect_ratio: '1:1',
  aspectRatio: '1024x1024',
  resolution: '1K',
};
const V2_RECEIPT = {
  success: true,
  model_id: 'image_gpt_2_5',
  client_request_id: 'r1',
  task_id: 'v2_1',
  query_path: '/client/generation-v2/tasks/v2_1',
  status: 'submitted',
  terminal: false,
  data: { status: 0 },
};

/** The failure of a submission, and whether the user may have paid for it. */
async function failureOf(submission: Promise<unknown>) {
  const error = await submission.then(
    () => null,
    (failure) => failure,
  );
  return { status: error?.status, isUnknown: isUnknownSubmitOutcome(error, true) };
}

test.each<[string, [number, unknown], { status: number; isUnknown: boolean }]>([
  ['no answer', [0, {}], { status: 0, isUnknown: true }],
  [
    'a refusal answered with 200',
    [200, { allowed: false, charged: false }],
    { status: 200, isUnknown: false },
  ],
  [
    'the same in an envelope',
    [200, { code: 0, data: { allowed: false, charged: false } }],
    { status: 200, isUnknown: false },
  ],
  ['a refusal that names a task', [200, { allowed: false, task_id: 't1' }], { status: 200, isUnknown: true }],
  ['a failure of the relay', [200, { message: '系统错误' }], { status: 422, isUnknown: true }],
  ['the same beside a task', [200, { message: '系统错误', task_id: 't1' }], { status: 422, isUnknown: true }],
])('an older submission ended by %s', async (_, answer, failure) => {
  const { sent } = fakeService({ [SUBMIT]: answer });
  expect(await failureOf(client.submitGeneration(POSTER))).toEqual(failure);
  expect(sent).toHaveLength(1);
});

test.each([
  { code: 500, task_id: 't1', status: 'submitted', allowed: false },
  { code: 0, task_id: 't1', data: { status: 'submitted' } },
])('%j is an accepted task', async (reply) => {
  fakeService({ [SUBMIT]: [200, reply] });
  expect(await client.submitGeneration(POSTER)).toMatchObject({ task_id: 't1', status: 'submitted' });
});

test('the caller gets the exact body before sending, and can abort', async () => {
  const { sent } = fakeService({ 'POST /client/generation-v2/submit': [200, V2_RECEIPT] });
  const beforeSend = vi.fn();
  await client.submitGeneration(POSTER, beforeSend, { imageAdmission: true });
  expect(beforeSend.mock.calls).toEqual([[sent[0]?.body]]);
  expect(sent[0]?.headers['x-orvx-image-admission']).toBe('1');
  await client.submitGenerationV2(V2_POSTER, beforeSend);
  expect({ ...beforeSend.mock.calls[1]?.[0], required_model_revision: 2 }).toEqual(sent[1]?.body);

  const refuse = () => {
    throw new Error('not stored');
  };
  await expect(client.submitGeneration(POSTER, refuse)).rejects.toThrow('not stored');
  await expect(client.submitGenerationV2(V2_POSTER, refuse)).rejects.toThrow('not stored');
  expect(sent).toHaveLength(2);
});

test('a receipt for another request leaves the submission unknown', async () => {
  fakeService({ 'POST /client/generation-v2/submit': [200, { ...V2_RECEIPT, client_request_id: 'r2' }] });
  expect(await failureOf(client.submitGenerationV2(V2_POSTER))).toEqual({ status: 200, isUnknown: true });
});

test('the id of a task leads to its own contract', async () => {
  const { calls } = fakeService({ 'GET /client/generation-v2/tasks/v2_1': [200, V2_RECEIPT] });
  await client.queryTask('v2_1');
  await client.queryTask('image_1');
  await expect(client.queryTask('image_1', 'v2')).rejects.toThrow('专用任务标识无效');
  expect(calls()).toEqual(['GET /client/generation-v2/tasks/v2_1', 'GET /client/generation/tasks/image_1']);
});

test.each([
  [{ status: 'error', message: 'Service Unavailable' }, 503],
  [{ status: 'success', message: 'ok' }, 503],
  [{ code: 0, data: { message: '服务繁忙' } }, 503],
  [{ status: 'error', client_request_id: 'r1' }, 'its end'],
  [{ code: 0, task_id: 'image_1', data: { status: 3 } }, 'its end'],
  [{ status: 'failed', result_urls: ['https://files.test/1.png'] }, 'its end'],
  [{ status: 'success', videoUrls: ['https://files.test/1.mp4'] }, 'its end'],
])('the reply %j to a query leads to %s', async (reply, outcome) => {
  fakeService({ 'GET /client/generation/tasks/image_1': [200, reply] });
  const answer = client.queryTask('image_1').then(
    () => 'its end',
    ({ status }) => status,
  );
  expect(await answer).toBe(outcome);
});

test('a refused price is an answer; every quote has an id of its own', async () => {
  const refusal = { detail: { allowed: false, estimated_points: '1.5', reason: '余额不足' } };
  const { sent } = fakeService({
    'POST /client/generation/quote': [
      [402, refusal],
      [402, {}],
    ],
  });
  expect(await client.quoteGeneration({ ...POSTER, workspace: 'buyer_show' })).toEqual({
    allowed: false,
    estimated_points: 1.5,
    reason: '余额不足',
  });
  await expect(client.quoteGeneration(POSTER)).rejects.toMatchObject({ status: 402 });
  expect(sent[0]?.body).toMatchObject({ workspace: 'poster', business_mode: 'domestic' });
  const ids = sent.map(({ body }) => body.client_request_id);
  expect(new Set(ids).size).toBe(2);
  expect(ids.every((id) => id.startsWith('quote-'))).toBe(true);
});

test.each<[string, [number, unknown], number]>([
  ['no answer', [0, {}], 2],
  ['503', [503, {}], 1],
])('capabilities after %s are asked for %s times', async (_, answer, times) => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')));
  const { sent } = fakeService({ 'GET /client/generation-v2/capabilities': answer });
  const outcome = client
    .getGenerationV2Capabilities({ model: 'video_minimax_h3' })
    .catch((error) => error.status);
  await vi.runAllTimersAsync();
  expect(await outcome).toBe(answer[0]);
  expect(sent).toHaveLength(times);
});
