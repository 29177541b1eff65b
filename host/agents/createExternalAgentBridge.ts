import { isRefusedReply } from '../../contracts/errors/isRefusedReply';
import { asPlainObject, recordsIn } from '../../contracts/values/records';
import { type AgentCloud, readAgentReply, sendAgentRequest } from './agentService';
import type { ExternalAgentStore } from './createExternalAgentStore';
import type { ExternalLocalRun, ExternalRunnerContext } from './ExternalLocalRun';
import { runExternalLocal } from './runExternalLocal';
import { isSafeId } from './safeId';

const MAX_OFFERED_RUNS = 500;

/** Registers this device and polls for its runs, for one login at a time. */
export function createExternalAgentBridge(cloud: AgentCloud, store: ExternalAgentStore, pollMs = 5_000) {
  /** Raised by every stop, which invalidates all pending steps of the previous loop. */
  let generation = 0;
  let timer: NodeJS.Timeout | undefined;
  let activeSession: ExternalRunnerContext | null = null;
  let starting: { context: ExternalRunnerContext; started: Promise<{ ok: true }> } | null = null;

  function stop(): void {
    generation += 1;
    clearTimeout(timer);
    activeSession = null;
    starting = null;
  }

  async function request(context: ExternalRunnerContext, path: string, body?: object) {
    const reply = await sendAgentRequest(cloud, context, path, body);
    if (!reply.ok) {
      await reply.body?.cancel();
      throw new Error(`AGENT_SERVICE_${reply.status}`);
    }
    const value: unknown = JSON.parse(await readAgentReply(reply, 4_000_000, 'AGENT'));
    if (isRefusedReply(value)) throw new Error(`AGENT_SERVICE_${asPlainObject(value).code}`);
    context.assertCurrent();
    return { value, sentAt: Date.parse(reply.headers.get('date') ?? '') };
  }

  async function offeredRuns(context: ExternalRunnerContext): Promise<ExternalLocalRun[]> {
    const { value } = await request(context, `/local-runs?device_id=${context.deviceId}`);
    const { items } = asPlainObject(value);
    if (!Array.isArray(items) || items.length > MAX_OFFERED_RUNS) throw new Error('INVALID_RUN_LIST');
    return recordsIn(items).flatMap(({ id, status, feature_key, operation }) =>
      isSafeId(id) && (status === 'waiting_device' || status === 'claimed')
        ? [{ id, feature_key: String(feature_key), operation: String(operation) }]
        : [],
    );
  }

  async function startRuns(context: ExternalRunnerContext, epoch: number): Promise<void> {
    const assertCurrent = () => {
      if (generation !== epoch) throw new Error('SESSION_STALE');
      context.assertCurrent();
    };
    assertCurrent();
    const unfinished = await store.pendingRuns(context.account);
    assertCurrent();
    const offered = await offeredRuns(context).catch(() => []);
    for (const run of [...unfinished, ...offered]) {
      assertCurrent();
      // After a failure the journal decides what the next poll does.
      runExternalLocal(run, {
        ...context,
        store,
        assertCurrent,
        claim: async (id) => {
          const body = { device_id: context.deviceId };
          const { value: claim, sentAt } = await request(context, `/local-runs/${id}/claim`, body);
          return { claim, sentAt };
        },
        complete: (id, completion) => request(context, `/local-runs/${id}/complete`, completion),
      }).catch(() => {});
    }
  }

  async function tick(context: ExternalRunnerContext, epoch: number): Promise<void> {
    await startRuns(context, epoch).catch(() => {});
    if (generation !== epoch) return;
    if (isSignedIn(context)) timer = setTimeout(() => tick(context, epoch), pollMs).unref();
    else stop();
  }

  async function start(context: ExternalRunnerContext): Promise<{ ok: true }> {
    context.assertCurrent();
    if (!isSafeId(context.deviceId)) throw new Error('INVALID_DEVICE');
    if (serves(activeSession, context)) return { ok: true };
    // The access page may ask while the start at sign-in is still waiting for the service.
    if (starting && serves(starting.context, context)) return starting.started;
    stop();
    const own = { context, started: register(context, generation) };
    starting = own;
    return own.started.finally(() => {
      if (starting === own) starting = null;
    });
  }

  async function register(context: ExternalRunnerContext, epoch: number): Promise<{ ok: true }> {
    await request(context, '/devices', { device_id: context.deviceId, name: 'Orvanta桌面' });
    if (generation !== epoch) throw new Error('SESSION_STALE');
    activeSession = context;
    void tick(context, epoch);
    return { ok: true };
  }

  return { start, stop };
}

/** Whether a loop for `known` also does the work that `context` asks for. */
const serves = (known: ExternalRunnerContext | null, { account, deviceId }: ExternalRunnerContext): boolean =>
  known?.account === account && known.deviceId === deviceId && isSignedIn(known);

function isSignedIn(context: ExternalRunnerContext): boolean {
  try {
    context.assertCurrent();
    return true;
  } catch {
    return false;
  }
}
