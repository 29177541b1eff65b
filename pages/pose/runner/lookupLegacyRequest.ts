/*
 * Asks the service, by the original request id, what became of a submission whose reply was lost.
 * An accepted answer stores the task id and returns it to the caller; a rejected or stopped one
 * ends the waiting. Answers that settle nothing store an unknown state and set a timer for the
 * next question. Errors from any of these branches meet in one catch, which keeps the record and
 * plans another lookup.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { wireBusinessMode } from '../../../contracts/values/businessMode';
import type { PlainRecord } from '../../../contracts/values/records';
import { surroundings } from '../../base/surroundings';
import { REFUSED_FOR_GOOD } from '../../tasks/generation-v2/PendingImageRequest';
import type { LegacyPendingRequest } from '../../tasks/pose-receipts/legacyJournal';
import { forgetMisses, noteMiss } from '../../tasks/records/lostRequests';
import { NEVER_ARRIVED } from '../../tasks/records/requestStage';
import type { TaskTexts } from '../../tasks/records/TaskUnderway';
import { endNeverAccepted, endUnchargedRequests } from './endUnchargedRequests';
import type { RecordChanges } from './LegacyRequestList';
import { RESULT_PENDING, type RunnerContext } from './RunnerContext';

const MISS_INTERVAL_MS = 60_000;

/**
 * The record stays stored as `support_required`, and `forget` comes after that write, so a failed
 * write doesn't drop the request from the runner.
 */
function stopWaiting(run: RunnerContext, id: string, changes: RecordChanges & { message: string }): void {
  run.store(
    id,
    { ...changes, generationSubmissionState: 'support_required', status: '提交已停止等待' },
    'support_required',
  );
  run.forget(id);
  run.outlets.show(changes.message, 'warning');
}

/** The service doesn't know the request. */
async function recordMiss(
  run: RunnerContext,
  record: LegacyPendingRequest,
  askedAt: number,
  retryAfterMs: number,
): Promise<void> {
  const { isLost, details } = noteMiss(record, askedAt);
  // A request that was already refused for good ends at its first miss; others end once `noteMiss`
  // calls them lost. Until then the returned `details` go back into the record, which is what
  // `noteMiss` gets next time.
  if (record.details[REFUSED_FOR_GOOD] || isLost)
    return void (await endUnchargedRequests(run, [record], 'submit_rejected', NEVER_ARRIVED));
  run.store(
    record.id,
    {
      status: '提交状态待核对',
      message: '原请求尚未找到，正在按原编号核查；不会重复提交',
      details,
    },
    'unknown',
  );
  // The service can lengthen the wait but not shorten it: 5 seconds become 60, while 120 seconds
  // stay 120.
  run.timers.retry(record.id, Math.max(retryAfterMs, MISS_INTERVAL_MS));
}

async function lookUp(run: RunnerContext, record: LegacyPendingRequest): Promise<string | undefined> {
  const { id, selectedClientModel: model } = record;
  // `actor-42` becomes the number 42. It has to be a number because the history check below
  // compares with strict equality.
  const actorUserId = Number(run.list.scope.accountScope.replace('actor-', ''));
  const mode = wireBusinessMode(record.businessMode);
  const workspace = String(record.regenerateRequest.payload.workspace);
  // The answer may come much later: the computer can sleep meanwhile.
  const askedAt = surroundings.now();
  const found = await run.ask(() =>
    run.api.lookupOriginalGenerationRequest(id, actorUserId, model, mode, workspace),
  );
  if (found.kind === 'accepted') {
    const { taskId } = found;
    const expected = {
      actor_user_id: actorUserId,
      client_request_id: id,
      task_id: taskId,
      model_id: model,
      workspace,
    };
    // Each expected field must match exactly, and the business mode after conversion to its wire
    // form. A history answer without a record falls back to `{}` and fails.
    const isOwn = (entry: PlainRecord = {}) =>
      Object.entries(expected).every(([field, value]) => entry[field] === value) &&
      wireBusinessMode(entry.business_mode) === mode;
    // The refusal is caught in `lookupLegacyRequest`, so a foreign task id is never stored and the
    // lookup is repeated.
    if (found.source === 'history' && !isOwn(found.record)) throw new UserRefusal('原任务历史身份不一致');
    run.store(
      id,
      { taskId, status: '正在查询已受理任务', message: '已找到原任务，正在查询原任务状态' },
      'accepted',
    );
    run.timers.clearFailures(id);
    return taskId;
  }
  if (found.kind === 'rejected')
    await endUnchargedRequests(run, [record], 'submit_rejected', '原请求未受理，请检查后重试');
  else if (found.kind === 'stopped') {
    const { reason, requiresSupport } = found;
    // A pose request that doesn't need support is closed as never accepted. The others keep their
    // record with a charge of 0 and the reason in `details`.
    if (run.list.isPose && !requiresSupport) return void (await endNeverAccepted(run, record));
    stopWaiting(run, id, {
      chargedPoints: '0',
      message: requiresSupport
        ? '提交异常已停止等待，结果需核查；原请求已保留，请联系客服'
        : '提交未送达，已停止等待；原请求已保留，请核查后再操作',
      details: { legacyLookupTerminal: reason, legacyLookupRequiresSupport: String(requiresSupport) },
    });
  } else if (found.kind === 'unresolved' && found.source === 'lookup' && found.reason === 'not_found') {
    // Only a `not_found` from the lookup itself counts as a miss. Any other unresolved answer just
    // waits as long as the service says.
    await recordMiss(run, record, askedAt, found.retryAfterSeconds * 1000);
  } else {
    const accepting: TaskTexts = { status: '提交中', message: '服务端仍在受理原请求' };
    const unresolved: TaskTexts = {
      status: '提交状态待核对',
      message: '尚未确认原请求是否受理，正在按原编号查询；不会重复提交',
    };
    // Word that the service is still accepting the request proves that it arrived, so earlier
    // misses are cleared. An unresolved answer leaves them standing.
    const texts = found.kind === 'accepting' ? { ...accepting, ...forgetMisses(record) } : unresolved;
    run.store(id, texts, 'unknown');
    run.timers.retry(id, found.retryAfterSeconds * 1000);
  }
  return undefined;
}

/** Finds a request whose reply was lost by the id that it was sent with. Returns its task id once there is one. */
export async function lookupLegacyRequest(
  run: RunnerContext,
  record: LegacyPendingRequest,
): Promise<string | undefined> {
  try {
    return await lookUp(run, record);
  } catch (error) {
    // Comes first so that a throw here skips the timer and the write, which belong to the current
    // account's list.
    run.list.assertCurrent();
    run.reportLegacyDiagnostic(record, 'lookup', error);
    // Planned before the write below, so the lookup is repeated even if storing the status fails.
    run.timers.retry(record.id, run.list.isPose ? 15_000 : 0);
    run.store(record.id, { status: '提交状态查询暂不可用', message: RESULT_PENDING }, 'lookup_retry');
    return undefined;
  }
}
