/*
 * Drives `runExternalLocal` against a real journal store on disk and mocked service calls, to show
 * that a run is executed at most once, whatever interrupts it. Most tests call it twice with the
 * same deps: the first call is made to fail at a chosen point, and the second finds the journal
 * left behind and decides from its phase. The counts of claims, executions and reports then tell
 * which steps were repeated. One test goes through the bridge instead, and one looks at the limit
 * on runs at a time.
 */
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testHost } from '../bridge/testing/testHost';
import type { AgentCloud } from './agentService';
import { createExternalAgentBridge } from './createExternalAgentBridge';
import { createExternalAgentStore } from './createExternalAgentStore';
import { type ExternalRunDeps, runExternalLocal } from './runExternalLocal';

const run = { id: 'r1', feature_key: 'canvas', operation: 'export' };
const same = async (text: string) => text;

/**
 * The lease ends 30 minutes after `sentAt`, so the claim holds by default however late the test
 * itself runs.
 */
function createDeps() {
  const { userData } = testHost();
  const own = { userData, library: join(userData, 'library') };
  return {
    store: createExternalAgentStore(userData, { encode: same, decode: same }, own),
    account: 'actor-1',
    deviceId: 'd',
    assertCurrent: () => {},
    claim: vi.fn(async (id: string) => ({
      claim: { ...run, id, lease_token: 't', lease_expires_at: '2020-01-01T00:30Z', directory_grant_ids: [] },
      sentAt: Date.parse('2020-01-01T00:00Z'),
    })),
    execute: vi.fn(async () => ({ files: [] })),
    // Consulted for an interrupted `asset_library` upload alone, so the `canvas` export used here
    // never reaches it.
    recoverUpload: async () => null,
    complete: vi.fn<ExternalRunDeps['complete']>(async () => {}),
  };
}

test.each([
  ['claiming', 1, 1, ['completed']],
  ['executing', 1, 0, []],
  ['ready', 1, 1, ['unknown']],
  ['sent', 1, 1, ['completed', 'completed']],
])('a run that dies before writing %s is never repeated', async (phase, claims, executions, reports) => {
  const deps = createDeps();
  const { store } = deps;
  // Rejecting one phase leaves the journal at the phase before it, as a crash would. Without
  // `ready`, for example, it stays at `executing`, and the next call reports `unknown` instead of
  // executing again.
  const writeJournal: typeof store.writeJournal = (account, id, journal) =>
    journal.phase === phase ? Promise.reject(new Error('killed')) : store.writeJournal(account, id, journal);
  await expect(runExternalLocal(run, { ...deps, store: { ...store, writeJournal } })).rejects.toThrow(
    'killed',
  );
  // The two simultaneous calls must share one task through the `running` map; the later third call
  // must find nothing left to do.
  await Promise.all([runExternalLocal(run, deps), runExternalLocal(run, deps)]);
  await runExternalLocal(run, deps);
  expect(deps.claim).toHaveBeenCalledTimes(claims);
  expect(deps.execute).toHaveBeenCalledTimes(executions);
  expect(deps.complete.mock.calls.map(([, { status }]) => status)).toEqual(reports);
});

test('a sign-out during the claim stops the run before it executes', async () => {
  const deps = createDeps();
  // Passes until the claim has been requested, so the first check to throw is the one after the
  // `executing` entry is written.
  const assertCurrent = () => {
    if (deps.claim.mock.calls.length > 0) throw new Error('SESSION_STALE');
  };
  await expect(runExternalLocal(run, { ...deps, assertCurrent })).rejects.toThrow('SESSION_STALE');
  await runExternalLocal(run, deps);
  expect(deps.execute).not.toHaveBeenCalled();
  expect(deps.complete.mock.calls[0]?.[1].error?.code).toBe('LOCAL_EXECUTION_INTERRUPTED');
});

test.each([
  [409, 1],
  [503, 2],
])('a report that is refused with %i is sent %i times', async (status, reports) => {
  const deps = createDeps();
  // A 409 counts as the end of the run, so the journal moves to `sent` and the second call returns
  // early. A 503 is rethrown, the journal stays at `ready`, and the second call reports again.
  deps.complete.mockRejectedValueOnce(new Error(`AGENT_SERVICE_${status}`));
  await runExternalLocal(run, deps).catch(() => {});
  await runExternalLocal(run, deps);
  expect(deps.complete).toHaveBeenCalledTimes(reports);
});

test('a report that is refused for good with status 200 is not sent at every poll', async () => {
  const deps = createDeps();
  deps.complete.mockRejectedValueOnce(new Error('AGENT_SERVICE_503'));
  await runExternalLocal(run, deps).catch(() => {});
  const paths: string[] = [];
  const fetch = async (url: string) => {
    const path = url.replace(/.*\//, '');
    paths.push(path);
    return Response.json(path === 'complete' ? { code: 409 } : { items: [] });
  };
  const cloud = { cloudApiBaseUrl: 'https://service.test', fetch } as unknown as AgentCloud;
  const bridge = createExternalAgentBridge(cloud, deps.store, 1);
  await bridge.start({ ...deps, accessToken: 'a' });
  // Ten requests give the bridge time to repeat the report if it were going to.
  await expect.poll(() => paths.length).toBeGreaterThan(9);
  bridge.stop();
  expect(paths.filter((path) => path === 'complete')).toHaveLength(1);
});

test.each([
  ['2020-01-01T00:29Z', 1],
  ['2020-01-01T00:31Z', 0],
  ['', 1],
])("a lease counts by the service's clock: at %j the run executes %i times", async (date, executions) => {
  const deps = createDeps();
  const { claim } = await deps.claim(run.id);
  // Both dates lie in the past for this computer, so comparing the lease with the local clock
  // would refuse 00:29 too.
  deps.claim.mockResolvedValue({ claim, sentAt: Date.parse(date) });
  await runExternalLocal(run, deps).catch(() => {});
  expect(deps.execute).toHaveBeenCalledTimes(executions);
});

test('of many offered runs, four are claimed at a time', async () => {
  const deps = createDeps();
  let end = () => {};
  // Every execution gets this same promise, so one `end()` releases the four that wait and the two
  // that follow.
  deps.execute.mockReturnValue(new Promise((resolve) => (end = () => resolve({ files: [] }))));
  const runs = Array.from({ length: 6 }, (_, index) => runExternalLocal({ ...run, id: `r${index}` }, deps));
  await vi.waitUntil(() => deps.execute.mock.calls.length === 4);
  expect(deps.claim).toHaveBeenCalledTimes(4);
  end();
  await Promise.all(runs);
  expect(deps.complete).toHaveBeenCalledTimes(6);
});
