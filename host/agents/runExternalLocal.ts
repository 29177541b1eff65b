import { createLimiter } from '../../contracts/values/createLimiter';
import { asPlainObject } from '../../contracts/values/records';
import type { ExternalAgentStore } from './createExternalAgentStore';
import {
  ExternalInputError,
  type ExternalLocalRun,
  type ExternalLocalRunClaim,
  type ExternalLocalRunCompletion,
  type ExternalRunnerContext,
  ExternalUploadPendingError,
} from './ExternalLocalRun';
import { safeId } from './safeId';

export interface ExternalRunDeps extends Omit<ExternalRunnerContext, 'accessToken'> {
  store: ExternalAgentStore;
  claim(runId: string): Promise<ClaimReply>;
  complete(runId: string, completion: ExternalLocalRunCompletion): Promise<unknown>;
}

export interface ClaimReply {
  claim: unknown;
  /** The service's clock, in milliseconds; this computer's may be wrong. NaN when the reply names none. */
  sentAt: number;
}

/** Leaves room for the envelope under the service's limit of 1 MiB. */
const MAX_RESULT_BYTES = 900_000;
const INTERRUPTED = { code: 'LOCAL_EXECUTION_INTERRUPTED', message: '处理被中断，请核对本机结果' };
const UNCONFIRMED = {
  code: 'LOCAL_EXECUTION_UNCONFIRMED',
  message: '本机处理未确认完成，请检查结果后再操作',
};

/** Many runs at once would fill the memory, and their leases would end while they wait for the processor. */
const inTurn = createLimiter(4);
const running = new Map<string, Promise<void>>();

/** Claims, executes and reports a run. The journal is written before each effect, so none is ever repeated. */
export async function runExternalLocal(run: ExternalLocalRun, deps: ExternalRunDeps): Promise<void> {
  const key = `${deps.store.root}:${deps.account}:${safeId(run.id)}`;
  const task = running.get(key) ?? inTurn(() => advance(run, deps)).finally(() => running.delete(key));
  running.set(key, task);
  return task;
}

async function advance(run: ExternalLocalRun, deps: ExternalRunDeps): Promise<void> {
  const { store, account } = deps;
  const { id, feature_key, operation } = run;
  deps.assertCurrent();
  const journal = await store.readJournal(account, id);
  if (journal && journal.phase !== 'executing' && journal.phase !== 'ready') return;

  let completion = journal?.completion ?? (await claimAndExecute(run, deps));
  if (journal?.phase === 'executing') completion = await settleInterrupted(run, completion, deps);
  // Also after a change of login: the account reports the result when it signs in again.
  if (journal?.phase !== 'ready')
    await store.writeJournal(account, id, { feature_key, operation, phase: 'ready', completion });
  deps.assertCurrent();
  await deps.complete(id, completion).catch(exceptRunIsOver);
  await store.writeJournal(account, id, { phase: 'sent' });
}

/** Ended lease or withdrawn connection: the service would refuse the same report at every poll, for ever. */
function exceptRunIsOver(error: Error): void {
  if (!/^AGENT_SERVICE_(?:404|409)$/.test(error.message)) throw error;
}

async function claimAndExecute(
  run: ExternalLocalRun,
  deps: ExternalRunDeps,
): Promise<ExternalLocalRunCompletion> {
  const { store, account } = deps;
  const { id, feature_key, operation } = run;
  await store.writeJournal(account, id, { feature_key, operation, phase: 'claiming' });
  deps.assertCurrent();
  const { claim, sentAt } = await deps.claim(id);
  if (!isClaimOf(run, claim) || Date.parse(claim.lease_expires_at) <= sentAt)
    throw new Error('INVALID_CLAIM');
  const completion = {
    device_id: deps.deviceId,
    lease_token: claim.lease_token,
    status: 'unknown',
    result: {},
  } as const;
  await store.writeJournal(account, id, { feature_key, operation, phase: 'executing', completion });
  deps.assertCurrent();
  try {
    return { ...completion, status: 'completed', result: checkedResult(await deps.execute(claim)) };
  } catch (error) {
    if (error instanceof ExternalUploadPendingError) throw error;
    return {
      ...completion,
      status: error instanceof ExternalInputError ? 'failed' : 'unknown',
      error: UNCONFIRMED,
    };
  }
}

async function settleInterrupted(
  run: ExternalLocalRun,
  stored: ExternalLocalRunCompletion,
  deps: ExternalRunDeps,
): Promise<ExternalLocalRunCompletion> {
  const isUpload = run.feature_key === 'asset_library' && run.operation === 'upload';
  const asset = isUpload ? await deps.recoverUpload(run.id, stored.lease_token) : null;
  return asset
    ? { ...stored, status: 'completed', result: checkedResult(asset) }
    : { ...stored, status: 'unknown', result: {}, error: INTERRUPTED };
}

function isClaimOf(run: ExternalLocalRun, reply: unknown): reply is ExternalLocalRunClaim {
  const claim = asPlainObject(reply);
  return (
    claim.id === run.id &&
    claim.feature_key === run.feature_key &&
    claim.operation === run.operation &&
    typeof claim.lease_token === 'string' &&
    claim.lease_token !== '' &&
    Array.isArray(claim.directory_grant_ids) &&
    Number.isFinite(Date.parse(String(claim.lease_expires_at)))
  );
}

function checkedResult(result: unknown): object {
  if (typeof result !== 'object' || !result || Buffer.byteLength(JSON.stringify(result)) > MAX_RESULT_BYTES)
    throw new Error('INVALID_RESULT');
  return result;
}
