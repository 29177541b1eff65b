/*
 * Drives the pose calls of a real client against a fake service that maps a method and path to
 * canned replies. It covers submitting, reading tasks from three routes, paging through the merged
 * history, and the checks on capabilities and quotes. Where a route is given a list of replies,
 * they are served in turn, so the order of the client's calls matters.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PoseSubmitBody } from '../../../contracts/pose/poseRequests';
import { createApiClient } from '../ApiClient';
import { fakeService, SERVICE } from '../testing/fakeService';
import { openTestPage } from '../testing/openTestPage';

beforeEach(() => void openTestPage());
afterEach(() => vi.unstubAllGlobals());

const newClient = () => createApiClient({ baseUrl: SERVICE, accessToken: 'token' });
const GENERATE = 'POST /client/pose/generate';
const body: PoseSubmitBody = {
  clientRequestId: 'r',
  pricingKey: 'key',
  mode: 'text',
  modelId: 'image_gpt',
  customerAssetId: 'photo',
  count: 1,
  sizeTier: '1K',
  generationMode: 'standard',
  textPrompt: '叉腰',
};
/**
 * This model is submitted without a quote and answers with a generation-v2 receipt, so its checks
 * differ from those for `body`.
 */
const direct = { ...body, modelId: 'image_gpt_2_5' };
/**
 * The request `r` travels as `pose:r`, and a reply is matched against that longer form.
 */
const receipt = { task_id: 't', client_request_id: 'pose:r', charged_points: 1 };

test('only quoted models send the pricing key and the admission header', async () => {
  const v2 = { ...receipt, model_id: 'image_gpt_2_5', query_path: '/client/generation-v2/tasks/t' };
  const { sent } = fakeService({
    [GENERATE]: [
      [200, receipt],
      [200, v2],
    ],
  });
  expect(await newClient().submitPose(body)).toEqual({ mainTaskId: 't', chargedPoints: '1' });
  expect(await newClient().submitPose(direct)).toMatchObject({ queryRoute: 'v2' });
  // For the direct model both values must be absent, even though its request body still holds a
  // pricing key.
  expect(sent.map((call) => [call.body.pricingKey, call.headers['x-pose-durable-admission']])).toEqual([
    ['key', 'v1'],
    [undefined, undefined],
  ]);
});

// The refusals in order: a request held without a task, a reply to another request, points with a
// leading zero, again another request but for the direct model, and a direct model whose query
// path belongs to the older route.
test.each([
  [body, { ...receipt, task_id: null, status: 'needs_reconcile' }, '正在恢复连接'],
  [body, { ...receipt, client_request_id: 'pose:other' }, '任务回执暂未同步'],
  [body, { ...receipt, charged_points: '01' }, '姿势任务回执无效'],
  [direct, { ...receipt, client_request_id: 'pose:other' }, '任务回执暂未同步'],
  [
    direct,
    { ...receipt, model_id: 'image_gpt_2_5', query_path: '/client/generation/tasks/t' },
    '姿势任务回执无效',
  ],
])('refuses submit reply %#', async (request, reply, message) => {
  fakeService({ [GENERATE]: [200, reply] });
  await expect(newClient().submitPose(request)).rejects.toThrow(message);
});

// The second column is either the resulting status or the message of the refusal. Success without
// a picture is left to be reconciled. Two addresses are refused whether they stand in one list or
// in two fields, and so are an address with a fragment and a reply about another task.
test.each([
  [{ status: 'succeeded', image_urls: ['https://a.test/1'] }, 'completed'],
  [{ status: 'succeeded' }, 'needs_reconcile'],
  [{ state: ' Running ' }, 'processing'],
  [{ status: 2, result_urls: ['https://a.test/1', 'https://a.test/2'] }, '姿势任务回执无效'],
  [{ status: 2, image_urls: ['https://a.test/1'], result_urls: ['https://a.test/2'] }, '姿势任务回执无效'],
  [{ status: 2, result_urls: ['https://a.test/1#part'] }, '姿势任务回执无效'],
  [{ status: 1, task_id: 'another' }, '姿势任务回执无效'],
])('reads the task %j as %s', async (reply, outcome) => {
  fakeService({ 'GET /client/generation/tasks/t': [200, reply] });
  // Both outcomes are reduced to a string, so one expectation covers tasks that are read and
  // replies that are refused.
  const read = newClient()
    .queryPoseTask('t')
    .then(
      ({ status }) => status,
      ({ message }) => message,
    );
  expect(await read).toBe(outcome);
});

// No route is passed, so the prefix `v2_` alone must lead to the generation-v2 path. The charge
// stands beside `data` and the picture inside it; both must reach the task.
test('a generation-v2 task is known by its id, also to a client that did not submit it', async () => {
  const path = '/client/generation-v2/tasks/v2_1';
  const url = 'https://a.test/1';
  const task = { success: true, model_id: 'image_gpt_2_5', task_id: 'v2_1', query_path: path };
  const ended = { status: 'completed', terminal: true, charged_points: 1 };
  const data = { status: 2, result_urls: [url] };
  fakeService({ [`GET ${path}`]: [200, { ...task, ...ended, data }] });
  expect(await newClient().queryPoseTask('v2_1')).toMatchObject({
    status: 'completed',
    chargedPoints: '1',
    subTasks: [{ genericResultUrl: url }],
  });
});

test.each([
  [false, 'submission_unknown'],
  [true, 'needs_reconcile'],
])('a queued task that only the pose route knows (canResubmit %s) is %s', async (canResubmit, status) => {
  // The 404 of the first route sends the client on to the pose route. There `canResubmit` decides
  // how the open state is reported, and the subtask must follow the task.
  const open = { status: 'needs_reconcile' };
  const native = { mainTaskId: 'poseq_1', ...open, canResubmit, requiresSupport: true, subTasks: [open] };
  fakeService({
    'GET /client/generation/tasks/poseq_1': [404, {}],
    'GET /client/pose/tasks/poseq_1': [200, native],
  });
  expect(await newClient().queryPoseTask('poseq_1')).toMatchObject({ status, subTasks: [{ status }] });
});

test('the history merges both sources, and goes on only with the unfinished one', async () => {
  const entry = (task_id: string, created_at: string) => ({
    task_id,
    created_at,
    task_kind: 'pose',
    client_request_id: 'pose:r',
  });
  // The account history ends with its first page, as its three entries match the total of 3. The
  // pose list hands out a cursor, so only that source is asked again, and its 404 then ends the
  // history. That makes two calls for the first page and one for the second.
  const { calls } = fakeService({
    'GET /account/history?limit=50&offset=0': [
      200,
      { items: [entry('a', '1'), { task_id: 'x' }, entry('b', '2')], total: 3 },
    ],
    'GET /client/pose/tasks?limit=20': [
      200,
      { items: [{ mainTaskId: 'a', createdAt: '3' }], nextCursor: '20' },
    ],
    'GET /client/pose/tasks?limit=20&cursor=20': [404, {}],
  });
  const client = newClient();
  const { items, nextCursor } = await client.listPoseTasks();
  // Task `a` comes from both sources but is listed once, and `x`, which is not marked as a pose
  // task, is dropped.
  expect(items.map(({ mainTaskId }) => mainTaskId)).toEqual(['a', 'b']);
  expect(await client.listPoseTasks(nextCursor)).toEqual({ items: [], nextCursor: '' });
  expect(calls()).toHaveLength(3);
  // `%3A` is an encoded colon, so this turns the account offset 3 within the cursor into -1, which
  // must be refused.
  await expect(client.listPoseTasks(nextCursor.replace('%3A3', '%3A-1'))).rejects.toThrow('姿势历史游标无效');
});

test('capabilities lose the models that cannot be requested, and a quote with depth points is refused', async () => {
  const model = (modelId: string) => ({ modelId, displayName: '', modelRevision: 1, options: [] });
  // Depth points of 0.00 are accepted and 0.30 is refused, so the first quote below only has to
  // resolve.
  const quote = { modelId: 'image_gpt', pricingKey: 'k', expiresAt: '', estimatedGenerationPoints: '0.8' };
  fakeService({
    'GET /client/pose/capabilities?mode=text': [
      200,
      { mode: 'text', models: ['image_gpt_2_5', 'image_vessa3_1', 'image_gpt'].map(model) },
    ],
    'POST /client/pose/quote': [
      [200, { ...quote, depthPointsDue: '0.00' }],
      [200, { ...quote, depthPointsDue: '0.30' }],
    ],
  });
  expect((await newClient().getPoseCapabilities('text')).models).toEqual([model('image_gpt')]);
  await newClient().quotePose(body);
  await expect(newClient().quotePose(body)).rejects.toThrow('姿势报价回执无效');
});
