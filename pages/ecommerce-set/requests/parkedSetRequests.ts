import { asPlainObject, record } from '../../../contracts/values/records';
import { surroundings } from '../../base/surroundings';
import { writeVerified } from '../../base/writeVerified';
import type { EcommerceSetPendingRequest } from './EcommerceSetPendingRequest';

/** Requests that still ran when their account started another one, in the order of parking. */
export const ECOMMERCE_SET_PARKED_KEY = 'orvx.ecommerce-set.parked-tasks.v1';

type ParkedMap = Record<string, EcommerceSetPendingRequest[] | undefined>;

function parseParkedSetTasks(raw: string | null): ParkedMap {
  if (!raw) return {};
  const stored = asPlainObject(JSON.parse(raw));
  const tasks = record(stored.tasks);
  const isList = ([ownerKey, list]: [string, unknown]) =>
    Array.isArray(list) &&
    list
      .map(asPlainObject)
      .every((entry) => entry.ownerKey === ownerKey && typeof entry.clientRequestId === 'string');
  if (stored.version !== 1 || !tasks || !Object.entries(tasks).every(isList)) {
    throw new Error('Invalid parked task storage');
  }
  return tasks as ParkedMap;
}

const readParkedMap = () => parseParkedSetTasks(surroundings.storage.getItem(ECOMMERCE_SET_PARKED_KEY));

/** Null when the store is unreadable: an unseen request could then be started again. */
export function parkedSetRequestsOf(ownerKey: string): EcommerceSetPendingRequest[] | null {
  try {
    return readParkedMap()[ownerKey] ?? [];
  } catch {
    return null;
  }
}

export const listParkedSetRequests = (ownerKey: string): EcommerceSetPendingRequest[] =>
  parkedSetRequestsOf(ownerKey) ?? [];

/** Removes the entry with this id and appends the given ones. True when the list was written and read back. */
function replaceParked(ownerKey: string, id: string, appended: EcommerceSetPendingRequest[]): boolean {
  try {
    const tasks = readParkedMap();
    const others = (tasks[ownerKey] ?? []).filter(({ clientRequestId }) => clientRequestId !== id);
    const text = JSON.stringify({ version: 1, tasks: { ...tasks, [ownerKey]: [...others, ...appended] } });
    writeVerified(ECOMMERCE_SET_PARKED_KEY, text, '');
    return true;
  } catch {
    return false;
  }
}

export const parkSetRequest = (request: EcommerceSetPendingRequest): boolean =>
  replaceParked(request.ownerKey, request.clientRequestId, [request]);

export const isParked = ({ ownerKey, clientRequestId }: EcommerceSetPendingRequest): boolean =>
  listParkedSetRequests(ownerKey).some((parked) => parked.clientRequestId === clientRequestId);

export function unparkSetRequest(request: EcommerceSetPendingRequest): void {
  if (isParked(request)) replaceParked(request.ownerKey, request.clientRequestId, []);
}
