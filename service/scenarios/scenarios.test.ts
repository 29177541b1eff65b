/*
 * Runs the scenarios against one started service, through a client that speaks to it as any other
 * would. A test places an order over the control routes, makes the requests that the order is
 * meant for, and compares the reply with what the service recorded. Unless it says otherwise, an
 * order is spent after one matching request, so many tests repeat a request to see it succeed
 * again. The service is shared by the whole file, and a reset before each test lets them all use
 * the same request ids.
 */
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { plainColours } from '../drawing/plainColours';
import { type PracticeService, startService } from '../startService';
import { aPoster, follow, type PlainClient, plainClient } from '../testing/plainClient';
import { namedScenarios } from './namedScenarios';

const v2 = '/client/generation-v2';
const older = '/client/generation';
let service: PracticeService;
let client: PlainClient;

beforeAll(async () => {
  service = await startService({ plain: true });
});
afterAll(() => service.stop());
beforeEach(async () => {
  client = plainClient(service);
  // The reset goes before the sign-in, so that the client's login belongs to the fresh state.
  await client.control('POST', '/reset');
  await client.signIn();
});

/**
 * `more` carries the rest of the order: skip, times and match. Without it, the scenario applies to
 * the next matching request only.
 */
const order = (name: string, value?: unknown, more: object = {}) =>
  client.control('POST', '/scenarios', { name, value, ...more });
/**
 * Gives the whole reply, status included, for tests that expect a refusal; `submitted` below keeps
 * just the body.
 */
const submit = (id = 'one', changes = {}) => client.call('POST', `${v2}/submit`, aPoster(id, changes));
const submitted = async (id?: string, changes?: object) => (await submit(id, changes)).body;
const set = (count: number) => ({ workspace: 'multi_image', output_count: count });
/**
 * The service's own record of a request id, which shows what was accepted, charged and refunded
 * even when the client got no reply.
 */
const submission = (id = 'one') => client.control('GET', `/submissions/${id}`);
/**
 * Uses the same default id as `submit`, so a test that submits on both routes has to give one of
 * them another id.
 */
const submitLegacy = (changes = {}, headers = {}) =>
  client.call(
    'POST',
    `${older}/submit`,
    {
      model: 'image_gpt',
      business_mode: 'domestic',
      workspace: 'poster',
      client_request_id: 'one',
      prompt: '杯子',
      ...changes,
    },
    headers,
  );

describe('the connection', () => {
  test('replyLost: accepted and charged, and found again under its id', async () => {
    await order('replyLost');
    await expect(submit()).rejects.toThrow();
    expect(await submission()).toMatchObject({ accepted: 1, charges: [1] });
    // The order is meant for submissions, so this lookup gets its usual answer.
    expect(await client.get(`${v2}/requests/one`)).toMatchObject({ recovery_state: 'accepted' });
  });

  test('requestLost: nothing is stored', async () => {
    await order('requestLost');
    await expect(submit()).rejects.toThrow();
    // The request still counts as received, because the scenario drops the connection in its
    // `before` step, ahead of any task or charge.
    expect(await submission()).toMatchObject({ received: 1, accepted: 0, charges: [] });
  });

  test('replyLate: accepted at once, answered later', async () => {
    await order('replyLate', 0.3);
    // Not awaited here: the checks below have to run while the answer is being held back for 0.3
    // seconds.
    const answer = submit();
    await expect.poll(async () => (await submission()).accepted).toBe(1);
    const { entries } = await client.control('GET', '/log');
    expect(entries.at(-1)).toMatchObject({ outcome: 'held', scenario: 'replyLate' });
    expect((await answer).status).toBe(200);
  });

  test('brokenJson: accepted, and the reply can not be read', async () => {
    await order('brokenJson');
    // The connection itself is fine; the error comes from parsing JSON that stops halfway.
    await expect(submit()).rejects.toThrow(SyntaxError);
    expect(await submission()).toMatchObject({ accepted: 1 });
  });

  test.each([429, 500, 502, 503])('httpStatus %i: answered so, and nothing is stored', async (status) => {
    await order('httpStatus', status);
    expect((await submit()).status).toBe(status);
    expect(await submission()).toMatchObject({ accepted: 0 });
  });

  test('an open outcome on the older route reads as one', async () => {
    await order('httpStatus', 502);
    const { body } = await submitLegacy();
    expect(body).toMatchObject({ error_code: 'LEGACY_UPSTREAM_OUTCOME_UNKNOWN', terminal: false });
  });
});

describe('submissions that are refused', () => {
  // Each row has the scenario, the status, the error code (the 402 has none) and what a later
  // lookup says of the request.
  test.each([
    ['priceChanged', 409, 'QUOTE_CHANGED', 'not_found'],
    ['protocolUnverified', 409, 'TASK_PROTOCOL_UNVERIFIED', 'not_found'],
    ['pointsRefused', 402, undefined, 'rejected'],
    ['assetLost', 422, 'UPLOAD_REUPLOAD_REQUIRED', 'rejected'],
  ])('%s', async (name, status, code, remembered) => {
    await order(name);
    const refused = await submit();
    expect([refused.status, refused.body.error_code]).toEqual([status, code]);
    expect(await client.get(`${v2}/requests/one`)).toMatchObject({ recovery_state: remembered });
    // The order is spent, so the same id is now accepted, even where the lookup has just called it
    // rejected.
    expect((await submit()).status).toBe(200);
  });

  test('priceChanged: the next quote gives the new price', async () => {
    await order('priceChanged');
    await submit();
    // The refused submission is what raised the price; elsewhere in these tests the same poster is
    // charged 1 point.
    expect(await client.post(`${v2}/quote`, aPoster('one'))).toMatchObject({ estimated_points: 1.2 });
  });

  test('the older route says that nothing was charged', async () => {
    await order('pointsRefused');
    const { status, body } = await submitLegacy();
    expect(status).toBe(402);
    expect(body).toMatchObject({ allowed: false, charged: false, charged_points: 0, task_id: null });
  });
});

describe('what becomes of a task', () => {
  test('finishAfter', async () => {
    await order('finishAfter', 4);
    const { query_path: path } = await submitted();
    const statuses = [];
    // With the value 4, queries one to three still find the task running and the fourth one ends
    // it.
    for (let query = 0; query < 4; query += 1) statuses.push((await client.get(path)).status);
    expect(statuses).toEqual(['running', 'running', 'running', 'completed']);
  });

  test.each([
    ['taskFailed', 'TASK_FAILED', 'failed'],
    ['timeoutRefunded', 'TIMEOUT_REFUNDED', 'timeout_refunded'],
  ])('%s: everything is refunded once', async (name, code, olderStatus) => {
    // One use for each of the two submissions below; with a single use, the older route's task
    // would not fail.
    await order(name, undefined, { times: 2 });
    const failed = {
      status: 'failed',
      terminal: true,
      charged_points: 0,
      error_code: code,
      data: { status: 3 },
    };
    const task = await submitted();
    expect(await follow(client, task)).toEqual(expect.objectContaining(failed));
    // Asks once more after the end, so that a refund repeated by a later query would show in
    // `refunds` below.
    expect(await client.get(task.query_path)).toMatchObject(failed);
    expect(await submission()).toMatchObject({ charges: [1], refunds: [1] });
    const olderTask = (await submitLegacy({ client_request_id: 'older' })).body;
    expect(await follow(client, olderTask)).toMatchObject({
      status: olderStatus,
      charged: false,
      charged_points: 0,
    });
    expect(await client.get('/account/quota')).toMatchObject({ image_remaining_balance: 500 });
  });

  test('needsReview: stays open until somebody decides', async () => {
    await order('needsReview');
    const task = await submitted();
    // These two queries move the task along; the third must read needs_review and still not be
    // terminal.
    for (let query = 0; query < 2; query += 1) await client.get(task.query_path);
    expect(await client.get(task.query_path)).toMatchObject({
      status: 'needs_review',
      terminal: false,
      error_code: 'SUBMIT_OUTCOME_UNKNOWN',
    });
    // Plays the part of whoever decides the case; the client then sees the outcome at the same
    // query address.
    await client.control('PATCH', `/tasks/${task.task_id}`, { status: 'completed' });
    expect(await client.get(task.query_path)).toMatchObject({ status: 'completed' });
  });

  test('submissionUnknown: only for tasks that were admitted into the queue', async () => {
    await order('submissionUnknown', undefined, { times: 2 });
    const queued = (await submitLegacy({}, { 'x-orvx-image-admission': '1' })).body;
    expect(await follow(client, queued)).toMatchObject({
      task_id: expect.stringMatching(/^imageq_/),
      status: 'submission_unknown',
      requires_support: true,
      can_resubmit: false,
    });
    // The same scenario without the admission header: the task was never queued, so it reads as a
    // plain failure.
    const direct = (await submitLegacy({ client_request_id: 'direct' })).body;
    expect(await follow(client, direct)).toMatchObject({ status: 'failed' });
  });

  test('partialResult: the missing share is refunded', async () => {
    // Outputs count from 0, so of three only the first succeeds, and 1 of the 3 points stays
    // charged.
    await order('partialResult', [1, 2]);
    const task = await follow(client, await submitted('one', set(3)));
    expect(task).toMatchObject({ status: 'completed', partial_success: true, charged_points: 1 });
    expect(task.data.result_urls).toEqual([task.data.outputs[0].result_url]);
    expect(task.data.outputs.map(({ status }: { status: string }) => status)).toEqual([
      'completed',
      'failed',
      'failed',
    ]);
  });

  test.each([
    ['none', 0],
    ['fewer', 1],
    ['more', 3],
    ['duplicate', 2],
  ])('wrongResults %s: %i results instead of 2', async (value, count) => {
    await order('wrongResults', value);
    const { data } = await follow(client, await submitted('one', set(2)));
    expect(data.result_urls).toHaveLength(count);
    // The duplicate case has two addresses that are the same, hence one distinct; in the other
    // cases no address may repeat.
    expect(new Set(data.result_urls).size).toBe(value === 'duplicate' ? 1 : count);
  });

  test('wrongResults foreignTask: the reply is about another task', async () => {
    await order('wrongResults', 'foreignTask');
    const task = await submitted();
    expect((await follow(client, task)).task_id).not.toBe(task.task_id);
  });
});

describe('lookups', () => {
  test.each([
    ['accepted', { found: true, task_id: expect.any(String) }],
    ['accepting', { found: true, task_id: null, retry_after_seconds: 1 }],
    ['rejected', { found: true, task_id: null }],
    ['failed_pre_upstream', { recovery_state: 'rejected', terminal: true, requires_support: false }],
    ['outcome_unknown', { status: 'submission_unknown', charged_points: 0, requires_support: true }],
    ['not_found', { found: false, model_id: null }],
  ])('lookupAnswer %s', async (value, expected) => {
    // A real, accepted submission comes first, so rows such as not_found prove that the ordered
    // answer wins over what happened.
    await submitLegacy();
    await order('lookupAnswer', value);
    expect(await client.get(`${older}/requests/one`)).toMatchObject({
      client_request_id: 'one',
      ...expected,
    });
  });

  test('routeMissing: 404, and older addresses begin to answer', async () => {
    const announcements = () => client.call('GET', '/client/announcements');
    expect((await announcements()).status).toBe(404);
    await order('routeMissing');
    expect((await client.call('GET', `${v2}/requests/one`)).status).toBe(404);
    // The lookup above has used the order up, yet this address answers now: it matters only that
    // routeMissing was ordered at all.
    expect((await announcements()).status).toBe(200);
  });
});

describe('results and their addresses', () => {
  // Finishes an ordinary task first; the tests place their order afterwards, so that it meets the
  // download of this address.
  const aResult = async () => (await follow(client, await submitted())).data.result_urls[0];

  test('transposedGrid: three rows of two instead of two rows of three', async () => {
    await order('transposedGrid');
    const params = { slice_rows: 2, slice_cols: 3, display_output_count: 6 };
    const task = await submitted('one', { workspace: 'detail', task_type: 'detail_collage', params });
    const collage = await client.send((await follow(client, task)).data.result_urls[0]);
    const { data, info } = await sharp(await collage.arrayBuffer())
      .raw()
      .toBuffer({ resolveWithObject: true });
    // The left edge, a little above the middle: the second row begins at a third of the height.
    const place = Math.round(info.height * 0.4) * info.width * info.channels;
    // At 0.4 of the height, three rows put this pixel in the second row, which starts with picture
    // 2 when each row holds two. In the proper grid of two rows it would still be in the first,
    // showing picture 0.
    expect(`#${data.toString('hex', place, place + 3)}`).toBe(plainColours[2]);
  });

  test('deadResult', async () => {
    const url = await aResult();
    await order('deadResult');
    expect((await client.send(url)).status).toBe(404);
    expect((await client.send(url)).status).toBe(200);
  });

  test('cutResult: ends early', async () => {
    const url = await aResult();
    await order('cutResult');
    // Sending and reading are one promise, because the break may come only while the body is being
    // read.
    await expect(client.send(url).then((reply) => reply.arrayBuffer())).rejects.toThrow();
  });

  test('slowResult: a trickle, and yet the whole file', async () => {
    const url = await aResult();
    const whole = Buffer.from(await (await client.send(url)).arrayBuffer());
    await order('slowResult');
    const start = performance.now();
    const slow = Buffer.from(await (await client.send(url)).arrayBuffer());
    expect(slow.equals(whole)).toBe(true);
    // At least 90 ms for each full 4096 bytes: a file of 40960 bytes has to take more than 900 ms.
    expect(performance.now() - start).toBeGreaterThan(Math.floor(whole.length / 4096) * 90);
  });
});

describe('signing in', () => {
  test.each([
    ['password', 401, '账号或密码错误'],
    ['devices', 403, '登录设备数量已达上限'],
  ])('loginRefused %s', async (value, status, detail) => {
    await order('loginRefused', value);
    expect(await client.signIn()).toEqual({ status, body: { detail } });
  });

  test.each([
    ['loginExpired', '登录状态已失效'],
    ['deviceReplaced', '账号已在其他设备登录，本设备已下线'],
  ])('%s: also for every later request', async (name, detail) => {
    // Submitted before the order, which would otherwise hit this request, as it applies to any
    // signed-in one.
    const task = await submitted();
    await order(name);
    expect(await client.call('GET', task.query_path)).toEqual({ status: 401, body: { detail } });
    // The order is spent by now, but it changed the login itself and not just one reply, so the
    // refusal lasts.
    expect(await client.call('GET', '/account/me')).toEqual({ status: 401, body: { detail } });
  });
});

test('envelope: wraps the replies that may be wrapped, and no others', async () => {
  // This scenario has no limit unless `times` is given, so one order covers both requests below.
  await order('envelope');
  expect(await client.get('/account/me')).toMatchObject({ code: 200, data: { username: 'main' } });
  expect(await client.get(`${v2}/capabilities`)).toMatchObject({ success: true });
});

test.each([
  ['off', { available: false }],
  ['oldRevision', { model_revision: 1 }],
  ['tierOff', { workflows: [{ resolution_options: [{}, {}, { resolution: '4K', available: false }] }] }],
  ['extraKey', { workflows: [{ input_schema: { title: 'extra' } }] }],
])('capabilities %s', async (value, changed) => {
  const image = async () => {
    // toMatchObject wants arrays of equal length, so the workflows are cut down to the single one
    // that the rows describe.
    const { workflows, ...model } = (await client.get(`${v2}/capabilities`)).models[0];
    return { ...model, workflows: workflows.slice(0, 1) };
  };
  await order('capabilities', value);
  expect(await image()).toMatchObject(changed);
  // The second reading has to be back to normal, which also shows that the first one left the
  // service's own document unchanged.
  expect(await image()).not.toMatchObject(changed);
});

test('uploads: kindRefused, and putFails', async () => {
  const prepare = () =>
    client.call('POST', '/client/upload/prepare', { filename: 'a.png', kind: 'scene', size: 3 });
  await order('kindRefused');
  expect(await prepare()).toEqual({ status: 400, body: { detail: 'unsupported kind' } });
  const { upload_url: url } = (await prepare()).body;
  await order('putFails');
  expect((await client.send(url, { method: 'PUT', body: 'abc' })).status).toBe(500);
  // A failed upload doesn't use up the address: the same bytes go through on the second try.
  expect((await client.send(url, { method: 'PUT', body: 'abc' })).status).toBe(200);
});

test('updateOffered: a newer version whose installer is what it says, unless told otherwise', async () => {
  const check = () => client.get('/client/app/version?appName=kivo&platform=windows&currentVersion=2.2.037');
  const usual = await check();
  expect(usual.latestVersion).toBe('2.2.037');
  await order('updateOffered', 'forced');
  expect(await check()).toMatchObject({ latestVersion: '2.2.038', forceUpdate: true, sha256: usual.sha256 });
  // The forced order was spent by the check before, so only this one shapes the next reply.
  await order('updateOffered', 'wrongDigest');
  expect((await check()).sha256).not.toBe(usual.sha256);
});

test('an order counts the requests that it meets', async () => {
  await order('pointsRefused', undefined, { skip: 1, times: 2 });
  await order('pointsRefused', undefined, { times: 0, match: { clientRequestId: 'always' } });
  const statuses = [];
  // The first order lets a pass, refuses b and c, and is spent at d. The second has no limit but
  // fits only the id always, so it refuses both of those.
  for (const id of ['a', 'b', 'c', 'd', 'always', 'always']) statuses.push((await submit(id)).status);
  expect(statuses).toEqual([200, 402, 402, 200, 402, 402]);
  await client.control('DELETE', '/scenarios');
  expect((await submit('always')).status).toBe(200);
  // An unknown name is refused when it is ordered, with a message that lists the known ones.
  await expect(order('noSuchThing')).rejects.toThrow(Object.keys(namedScenarios)[0]);
});
