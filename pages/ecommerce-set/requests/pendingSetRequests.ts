import { contentFieldText } from '../../../contracts/values/fieldText';
import { sameRequestId } from '../../../contracts/values/ids';
import { asPlainObject, record } from '../../../contracts/values/records';
import { writeJournal } from '../../base/storageReserve';
import { surroundings } from '../../base/surroundings';
import { isWritten } from '../../base/writeIfRoom';
import { type EcommerceSetPendingRequest, taskIdOf } from './EcommerceSetPendingRequest';

/**
 * The current request of each account, in one map under one key. A late reply can therefore still be stored for an
 * account that has signed out. Every change but the first write is guarded by the request's id.
 */
export const ECOMMERCE_SET_PENDING_KEY = 'orvx.ecommerce-set.pending-task.v1';

type PendingMap = Record<string, EcommerceSetPendingRequest | undefined>;

/** Version 1 held a single request. Unparsable text reads as empty. */
function readPendingMap(raw: string | null): PendingMap {
  try {
    const stored = asPlainObject(JSON.parse(raw || '{}'));
    if (stored.version === 2) return { ...record(stored.tasks) } as PendingMap;
    const isSingle = stored.version === 1 && typeof stored.ownerKey === 'string';
    return isSingle ? ({ [String(stored.ownerKey)]: stored } as unknown as PendingMap) : {};
  } catch {
    return {};
  }
}

const mapText = (tasks: PendingMap): string => JSON.stringify({ version: 2, tasks });

interface MapChange {
  raw: string;
  changed: boolean;
}

/** Without a request it only reads. With an expected id it replaces only the entry that has this id. */
function upsertEcommerceSetPendingTask(
  raw: string | null,
  ownerKey: string,
  request?: EcommerceSetPendingRequest,
  expectedId?: string,
): MapChange & { task?: EcommerceSetPendingRequest } {
  const tasks = readPendingMap(raw);
  const task = tasks[ownerKey];
  if (!request || (expectedId !== undefined && !sameRequestId(task?.clientRequestId, expectedId))) {
    return { task, raw: mapText(tasks), changed: false };
  }
  return { task: request, raw: mapText({ ...tasks, [ownerKey]: request }), changed: true };
}

function removeEcommerceSetPendingTask(raw: string | null, ownerKey: string, id: string): MapChange {
  const { [ownerKey]: task, ...others } = readPendingMap(raw);
  const changed = sameRequestId(task?.clientRequestId, id);
  return { raw: changed ? mapText(others) : (raw ?? ''), changed };
}

/** True when the change was written and read back. */
function change(apply: (raw: string | null) => MapChange, addsRequest = false): boolean {
  try {
    const { raw, changed } = apply(surroundings.storage.getItem(ECOMMERCE_SET_PENDING_KEY));
    return changed && writeJournal(addsRequest, () => isWritten(ECOMMERCE_SET_PENDING_KEY, raw));
  } catch {
    return false;
  }
}

export function readPendingSetRequest(ownerKey: string): EcommerceSetPendingRequest | null {
  try {
    const raw = surroundings.storage.getItem(ECOMMERCE_SET_PENDING_KEY);
    const { task } = upsertEcommerceSetPendingTask(raw, ownerKey);
    const isValid =
      task?.version === 1 &&
      task.ownerKey === ownerKey &&
      (task.kind === 'analysis' || task.kind === 'generation') &&
      contentFieldText(task.clientRequestId) !== '';
    return isValid ? { ...task, taskId: taskIdOf(task) || undefined } : null;
  } catch {
    return null;
  }
}

/** Nothing may be sent unless this returns true. */
export const writePendingSetRequest = (request: EcommerceSetPendingRequest): boolean =>
  change((raw) => upsertEcommerceSetPendingTask(raw, request.ownerKey, request), true);

export const replacePendingSetRequest = (request: EcommerceSetPendingRequest): boolean =>
  change((raw) => upsertEcommerceSetPendingTask(raw, request.ownerKey, request, request.clientRequestId));

export const removePendingSetRequest = (ownerKey: string, clientRequestId: string): boolean =>
  change((raw) => removeEcommerceSetPendingTask(raw, ownerKey, clientRequestId));
