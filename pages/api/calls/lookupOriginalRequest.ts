import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isSafeTaskId } from '../../../contracts/values/ids';
import { asPlainObject, type PlainRecord, record } from '../../../contracts/values/records';
import type { ServiceConnection } from '../transport/ServiceConnection';

/** The outcome of a submission whose reply was lost, looked up by its client request id. */
export type OriginalRequestLookup =
  | {
      kind: 'accepted';
      source: LookupSource;
      taskId: string;
      modelId: string;
      queryPath: string;
      /** The entry of the history that named the task. */
      record?: PlainRecord;
    }
  | {
      kind: 'stopped';
      source: 'lookup';
      reason: 'outcome_unknown' | 'failed_pre_upstream';
      requiresSupport: boolean;
    }
  | { kind: 'rejected'; source: 'lookup' }
  | { kind: 'accepting'; source: 'lookup'; retryAfterSeconds: number }
  | {
      kind: 'unresolved';
      source: LookupSource;
      reason: 'not_found' | 'scan_incomplete' | 'conflict' | 'no_task_id';
      retryAfterSeconds: number;
    };

type LookupSource = 'lookup' | 'history';

export type HistoryScanResult =
  | { kind: 'found'; taskId: string; record: PlainRecord }
  | { kind: 'unresolved'; reason: 'not_found' | 'scan_incomplete' | 'conflict' | 'no_task_id' };

interface OriginalRequest {
  clientRequestId: string;
  actorUserId: number;
  modelId: string;
  businessMode?: string;
  workspace?: string;
}

const READ_TIMEOUT_MS = 30_000;
const HISTORY_PAGE_SIZE = 200;
const HISTORY_PAGES = 5;
const HISTORY_RETRY_SECONDS = 3;

const isTrimmedText = (text: string): boolean => text !== '' && text === text.trim();
const isAccountId = (id: number): boolean => Number.isSafeInteger(id) && id > 0;
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

const taskPath = (taskId: string): string => `/client/generation/tasks/${encodeURIComponent(taskId)}`;

export async function lookupOriginalGenerationRequest(
  service: ServiceConnection,
  request: OriginalRequest,
): Promise<OriginalRequestLookup> {
  const { clientRequestId: id, actorUserId, modelId } = request;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what an id must not hold
  const isSoundId = isTrimmedText(id) && id.length <= 120 && !/[\x00-\x1f\x7f]|^v2bill_/.test(id);
  if (!isSoundId || !isAccountId(actorUserId) || modelId.trim() === '') {
    throw new UserRefusal('原请求、账号或模型标识无效');
  }
  let reply: unknown;
  try {
    reply = await service.get(`/client/generation/requests/${encodeURIComponent(id)}`, {
      unwrap: false,
      timeoutMs: READ_TIMEOUT_MS,
    });
  } catch (error) {
    const isMissingRoute = error instanceof ApiRequestError && [404, 405, 501].includes(error.status);
    if (!isMissingRoute) throw error;
    return lookupInHistory(service, request);
  }
  const outcome = readLookup(asPlainObject(reply), request);
  if (outcome) return outcome;
  const payload = { code: 'invalid_generation_lookup_contract' };
  throw new ApiRequestError(200, payload, { text: '原任务回执无效，请稍后恢复', reason: 'unconfirmed' });
}

/** Null when the reply is not exactly what the contract promises for its state. */
function readLookup(reply: PlainRecord, request: OriginalRequest): OriginalRequestLookup | null {
  const { clientRequestId, modelId, businessMode, workspace } = request;
  const holds = (fields: PlainRecord) =>
    Object.entries(fields).every(([name, value]) => reply[name] === value);
  const retryAfterSeconds = reply.retry_after_seconds;
  const isContract =
    holds({
      lookup_contract_version: 1,
      success: true,
      client_request_id: clientRequestId,
      generation_route: 'legacy',
      can_resubmit: false,
    }) &&
    typeof reply.found === 'boolean' &&
    isCount(retryAfterSeconds);
  if (!isContract) return null;

  const state = reply.recovery_state;
  const isOurs = holds({ found: true, model_id: modelId });
  const hasNoTask = holds({ task_id: null, query_path: null });
  const isUnknown = state === 'outcome_unknown';
  if (isUnknown || (state === 'rejected' && reply.status === 'failed_pre_upstream')) {
    const isSettled = holds({
      business_mode: businessMode,
      workspace,
      terminal: true,
      retry_after_seconds: 0,
      charged: false,
      charged_points: 0,
      actual_points: 0,
      requires_support: isUnknown,
      status: isUnknown ? 'submission_unknown' : 'failed_pre_upstream',
    });
    if (!isOurs || !hasNoTask || !isSettled || !businessMode || !workspace) return null;
    const reason = isUnknown ? 'outcome_unknown' : 'failed_pre_upstream';
    return { kind: 'stopped', source: 'lookup', reason, requiresSupport: isUnknown };
  }
  if (state === 'accepted') {
    const taskId = reply.task_id;
    if (!isOurs || !isSafeTaskId(taskId) || retryAfterSeconds !== 0) return null;
    const queryPath = taskPath(taskId);
    if (reply.query_path !== queryPath) return null;
    return { kind: 'accepted', source: 'lookup', taskId, modelId, queryPath };
  }
  if (!hasNoTask) return null;
  if (state === 'rejected' && isOurs) return { kind: 'rejected', source: 'lookup' };
  if (state === 'accepting' && isOurs) return { kind: 'accepting', source: 'lookup', retryAfterSeconds };
  if (state === 'not_found' && holds({ found: false, model_id: null })) {
    return { kind: 'unresolved', source: 'lookup', reason: 'not_found', retryAfterSeconds };
  }
  return null;
}

/** Services without the lookup still list the request in the account's history. */
async function lookupInHistory(
  service: ServiceConnection,
  { clientRequestId, actorUserId, modelId }: OriginalRequest,
): Promise<OriginalRequestLookup> {
  const source = 'history';
  const scan = await findOriginalGenerationInHistory(service, clientRequestId, actorUserId);
  const unresolved = { kind: 'unresolved', source, retryAfterSeconds: HISTORY_RETRY_SECONDS } as const;
  if (scan.kind === 'unresolved') return { ...unresolved, reason: scan.reason };
  const { taskId, record: entry } = scan;
  const isSame =
    entry.model_id === modelId &&
    entry.workspace === (modelId === 'image_gpt' ? 'poster' : 'multi_image') &&
    entry.output_count === 1;
  if (!isSame) return { ...unresolved, reason: 'conflict' };
  return { kind: 'accepted', source, taskId, modelId, queryPath: taskPath(taskId), record: entry };
}

export async function findOriginalGenerationInHistory(
  service: ServiceConnection,
  clientRequestId: string,
  actorUserId: number,
): Promise<HistoryScanResult> {
  if (!isTrimmedText(clientRequestId) || !isAccountId(actorUserId)) {
    throw new UserRefusal('原请求或账号标识无效');
  }
  const unresolved = (reason: Extract<HistoryScanResult, { kind: 'unresolved' }>['reason']) =>
    ({ kind: 'unresolved', reason }) as const;
  let offset = 0;
  for (let page = 0; page < HISTORY_PAGES; page += 1) {
    const path = `/account/history?limit=${HISTORY_PAGE_SIZE}&offset=${offset}`;
    const reply = record(await service.get(path, { timeoutMs: READ_TIMEOUT_MS }));
    const items: unknown = reply?.items;
    if (!isCount(reply?.total) || !Array.isArray(items) || items.length > HISTORY_PAGE_SIZE) {
      return unresolved('scan_incomplete');
    }
    const matches = items
      .map(asPlainObject)
      .filter((entry) => entry.client_request_id === clientRequestId && entry.actor_user_id === actorUserId);
    const [entry, second] = matches;
    if (second) return unresolved('conflict');
    if (entry) {
      const isAdmitted = !['reserving', 'failed_pre_upstream'].includes(String(entry.status).toLowerCase());
      const taskId = entry.task_id;
      return isAdmitted && isSafeTaskId(taskId)
        ? { kind: 'found', taskId, record: entry }
        : unresolved('no_task_id');
    }
    offset += items.length;
    if (offset >= reply.total) return unresolved('not_found');
    if (items.length === 0) return unresolved('scan_incomplete');
  }
  return unresolved('scan_incomplete');
}
