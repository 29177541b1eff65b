/*
 * Drives a legacy page request end to end against a practice service and checks the final status,
 * the points spent and the files saved. One service runs for the whole file, while `reset` renews
 * the shared client and account before a test. `openPage` builds a client on a given storage and
 * starts its recovery, and `untilSettled` then moves the page's clock forward until the first task
 * shows a final status. What was spent is read from the service's own log, not from the page.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type PracticeService, startService } from '../../service/startService';
import { type PlainClient, plainClient } from '../../service/testing/plainClient';
import { plainHost } from '../../service/testing/plainHost';
import { createApiClient } from '../api/ApiClient';
import { beginAccountScope } from '../api/accountScope';
import { makeClientRequestId } from '../api/requestIds';
import { enterSurroundings, type PageStorage } from '../api/surroundings';
import { memoryStorage, openTestPage } from '../api/testing/openTestPage';
import { loadGenerationTasks } from './generationTaskStore';
import { LegacyImageRecovery } from './LegacyImageRecovery';
import { submitLegacyPageRequest } from './legacyPageRequest';
import { aTask } from './testing/aTask';

let service: PracticeService;
let client: PlainClient;
let account: { access_token: string; actor_user_id: number };

beforeAll(async () => {
  service = await startService({ plain: true });
});
afterAll(() => service.stop());
beforeEach(() => reset());

/**
 * `openPage` and `spent` read both variables, so this must have resolved before they are called.
 * Signing in comes after the service's reset, so the account belongs to the fresh state.
 */
async function reset() {
  client = plainClient(service);
  await client.control('POST', '/reset');
  account = (await client.signIn()).body;
}

const order = (name: string, value?: unknown, more: object = {}) =>
  client.control('POST', '/scenarios', { name, value, ...more });

/** Time that nobody waited for. */
let skipped = 0;

/** Opens the client on what an earlier one has stored. Its pauses are a hundred times shorter. */
function openPage(storage: PageStorage, killedAt?: number) {
  const host = plainHost(client, killedAt);
  vi.stubGlobal('orvanta', host.bridge);
  const { now, after, ...page } = openTestPage(storage);
  enterSurroundings({
    ...page,
    // Raising `skipped` makes hours pass for the page without waiting for them.
    now: () => now() + skipped,
    // A pause of 5000 ms takes 50 ms here. The step is dropped once the host is dead, so a killed
    // page's leftover timers cannot act on the storage that the next page is using.
    after: (milliseconds, step) => after(milliseconds / 100, () => host.isAlive() && step()),
  });
  beginAccountScope(account);
  const api = createApiClient({ baseUrl: service.origin, accessToken: account.access_token });
  const recovery = new LegacyImageRecovery(api, account);
  recovery.start();
  // The reopened page of the kill test never calls this, so what it completes there comes from the
  // recovery started above.
  const press = () => {
    const id = makeClientRequestId('domestic-poster');
    return submitLegacyPageRequest({
      api,
      task: aTask({ id, page: 'poster', outputDir: '/out', outputCount: '1', status: '上传素材' }),
      async prepare() {
        // The reply is not used; the call puts a request ahead of the submission.
        await api.fetchUploadConfig();
        return {
          model: 'image_gpt',
          business_mode: 'crossBorder',
          workspace: 'poster',
          output_count: 1,
          client_request_id: id,
          prompt: '杯子',
        };
      },
    });
  };
  return { press, host, recovery };
}

/** What all presses cost in the end, and whether no request has reached the service twice. */
async function spent() {
  // The log covers everything since the last reset. With no submission at all, the cost is 0 and
  // `isEachSentOnce` is true.
  const { entries } = await client.control('GET', '/log');
  const ids: string[] = entries
    .filter(({ kind }: { kind: string }) => kind === 'submit')
    .map(({ clientRequestId }: { clientRequestId: string }) => clientRequestId);
  const sum = (points: number[]) => points.reduce((total, each) => total + each, 0);
  const costs = await Promise.all(
    ids.map(async (id) => {
      // A charge of 0.8 that was refunded in full counts as 0.
      const { charges, refunds } = await client.control('GET', `/submissions/${id}`);
      return sum(charges) - sum(refunds);
    }),
  );
  return { cost: sum(costs), isEachSentOnce: new Set(ids).size === ids.length };
}

const words = () => loadGenerationTasks().map(({ status }) => status);

async function untilSettled(): Promise<void> {
  await vi.waitUntil(
    () => {
      // Polls come about 10 ms apart, so a second of waiting covers roughly 1000 seconds of page
      // time. An empty task list reads as '' and keeps the polling going.
      skipped += 10_000;
      return /已完成|提交失败|生成失败|停止等待/.test(words()[0] ?? '');
    },
    { timeout: 10_000, interval: 10 },
  );
}

test.each<[string, unknown, string, number]>([
  ['finishAfter', 4, '已完成', 0.8],
  ['replyLost', undefined, '已完成', 0.8],
  ['brokenJson', undefined, '已完成', 0.8],
  ['deadResult', undefined, '已完成', 0.8],
  ['httpStatus', 502, '提交已停止等待', 0],
  ['requestLost', undefined, '提交已停止等待', 0],
  ['pointsRefused', undefined, '提交失败', 0],
  ['taskFailed', undefined, '生成失败', 0],
])('%s %s: ends as %s, and costs %s', async (name, value, status, cost) => {
  await order(name, value);
  const page = openPage(memoryStorage());
  page.press();
  await untilSettled();
  page.recovery.stop();
  expect(words()).toEqual([status]);
  expect(await spent()).toEqual({ cost, isEachSentOnce: true });
  expect(page.host.files).toHaveLength(cost ? 1 : 0);
});

// The loop has no upper bound: it ends at the first moment late enough for the client to finish
// before being killed.
test('killed at any moment, the client sends nothing twice and saves what was paid', async () => {
  for (let moment = 1; ; moment += 1) {
    // `beforeEach` runs once per test, but every round needs an empty log.
    await reset();
    const storage = memoryStorage();
    const killed = openPage(storage, moment);
    killed.press();
    const isOver = () => killed.host.isAlive() && killed.host.files.length > 0 && words()[0] === '已完成';
    await vi.waitUntil(() => isOver() || !killed.host.isAlive(), 10_000);
    killed.recovery.stop();
    // Finishing at moment 10 or earlier would mean that too few interruptions were tried.
    if (isOver()) return expect(moment).toBeGreaterThan(10);

    // Same storage, no moment of death and no press.
    const { host, recovery } = openPage(storage);
    await untilSettled();
    recovery.stop();
    const { cost, isEachSentOnce } = await spent();
    // Without a charge, a kill at moment 1 or 2 must end as a failed submission, and a later one
    // as no longer waited for.
    const end = cost ? '已完成' : moment <= 2 ? '提交失败' : '提交已停止等待';
    // `moment` stands on both sides so that a failed comparison shows which round it was.
    expect([moment, words(), host.files.length, isEachSentOnce]).toEqual([moment, [end], cost ? 1 : 0, true]);
  }
}, 60_000);
