import { afterEach, expect, test, vi } from 'vitest';
import { createApiClient } from '../ApiClient';
import { fakeService, SERVICE } from '../testing/fakeService';

afterEach(() => vi.unstubAllGlobals());

const client = createApiClient({ baseUrl: SERVICE });
const look = () => client.lookupOriginalGenerationRequest('r1', 42, 'image_gpt', 'domestic', 'poster');

const LOOKUP = 'GET /client/generation/requests/r1';
const base = {
  lookup_contract_version: 1,
  success: true,
  found: true,
  client_request_id: 'r1',
  generation_route: 'legacy',
  can_resubmit: false,
  retry_after_seconds: 0,
  model_id: 'image_gpt',
  task_id: null,
  query_path: null,
};
const accepted = {
  ...base,
  recovery_state: 'accepted',
  task_id: 't:1',
  query_path: '/client/generation/tasks/t%3A1',
};
const settled = {
  ...base,
  business_mode: 'domestic',
  workspace: 'poster',
  terminal: true,
  charged: false,
  charged_points: 0,
  actual_points: 0,
};
const lost = {
  ...settled,
  recovery_state: 'outcome_unknown',
  status: 'submission_unknown',
  requires_support: true,
};
const notSent = {
  ...settled,
  recovery_state: 'rejected',
  status: 'failed_pre_upstream',
  requires_support: false,
};

test.each<[string, object, object | null]>([
  ['accepted', accepted, { kind: 'accepted', taskId: 't:1', queryPath: '/client/generation/tasks/t%3A1' }],
  ['accepted under another path', { ...accepted, query_path: '/client/generation/tasks/t2' }, null],
  ['accepted by another model', { ...accepted, model_id: 'image_x' }, null],
  ['lost', lost, { kind: 'stopped', reason: 'outcome_unknown', requiresSupport: true }],
  ['lost, with a charge in words', { ...lost, charged_points: '0' }, null],
  ['never passed on', notSent, { kind: 'stopped', reason: 'failed_pre_upstream', requiresSupport: false }],
  ['refused', { ...base, recovery_state: 'rejected' }, { kind: 'rejected' }],
  ['refused, yet with a task', { ...accepted, recovery_state: 'rejected' }, null],
  [
    'on its way',
    { ...base, recovery_state: 'accepting', retry_after_seconds: 4 },
    { kind: 'accepting', retryAfterSeconds: 4 },
  ],
  [
    'not found',
    { ...base, recovery_state: 'not_found', found: false, model_id: null },
    { kind: 'unresolved', reason: 'not_found' },
  ],
  ['not found, yet with a model', { ...base, recovery_state: 'not_found', found: false }, null],
  ['free to be sent again', { ...accepted, can_resubmit: true }, null],
])('a request that is %s', async (_, reply, outcome) => {
  fakeService({ [LOOKUP]: [200, reply] });
  if (outcome) expect(await look()).toMatchObject({ source: 'lookup', ...outcome });
  else await expect(look()).rejects.toMatchObject({ status: 200, message: '原任务回执无效，请稍后恢复' });
});

const entry = {
  client_request_id: 'r1',
  actor_user_id: 42,
  task_id: 't1',
  status: 'completed',
  model_id: 'image_gpt',
  workspace: 'poster',
  output_count: 1,
};
const others = (count: number) => Array.from({ length: count }, () => ({ ...entry, client_request_id: 'x' }));
const page = (items: object[], total = items.length): [number, unknown] => [200, { items, total }];

test.each<[string, [number, unknown][], object]>([
  [
    'holds it',
    [page(others(200), 201), page([entry], 201)],
    { kind: 'accepted', taskId: 't1', record: entry },
  ],
  ['holds it with two pictures', [page([{ ...entry, output_count: 2 }])], { reason: 'conflict' }],
  ['holds it twice', [page([entry, entry])], { reason: 'conflict' }],
  ['holds only its place', [page([{ ...entry, status: 'reserving' }])], { reason: 'no_task_id' }],
  ["holds another account's", [page([{ ...entry, actor_user_id: 7 }])], { reason: 'not_found' }],
  ['is too long a page', [page(others(201))], { reason: 'scan_incomplete' }],
  ['is longer than five pages', Array(6).fill(page(others(200), 5000)), { reason: 'scan_incomplete' }],
])('on an older service, the history %s', async (_, pages, outcome) => {
  const histories = pages.map((answer, index) => [
    `GET /account/history?limit=200&offset=${index * 200}`,
    answer,
  ]);
  const { sent } = fakeService({ [LOOKUP]: [404, {}], ...Object.fromEntries(histories) });
  expect(await look()).toMatchObject({ source: 'history', ...outcome });
  expect(sent.length).toBeLessThanOrEqual(6);
});

test('a failed lookup does not fall back to the history', async () => {
  const { sent } = fakeService({ [LOOKUP]: [503, {}] });
  await expect(look()).rejects.toMatchObject({ status: 503 });
  expect(sent).toHaveLength(1);
});
