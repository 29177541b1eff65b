import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import {
  isForOtherRequest,
  isLegacyOutcomeUnknown,
  isUnknownSubmitOutcome,
  wasNeverSent,
} from '../../../contracts/errors/unknownOutcome';
import { recordText } from '../../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { accountWide } from '../../base/accountScope';
import { standardDataRecord, TASK_MESSAGE_FIELDS, taskIdFromResponse } from '../taskReply';

/** The ids of each order's lost replies. Another login of the account gets the same answers. */
const lostOrders = accountWide(() => new Map<string, unknown[]>());

/** A refusal can come with status 200, and in a sentence alone. A code says more about it than the sentence. */
function isRefusedInWords(error: unknown, id: string): boolean {
  const { status, payload } = asPlainObject(error);
  const { success, code } = asPlainObject(payload);
  const isExplained = success === false && recordText(payload, TASK_MESSAGE_FIELDS) !== '';
  const isOfOrder = taskIdFromResponse(payload) === '' && !isForOtherRequest(payload, id);
  const isCoded = Number(code) >= 400 || isLegacyOutcomeUnknown(payload);
  return status === 200 && isExplained && isOfOrder && !isCoded;
}

/** Whether the text of an order that was sent may have been written, and charged, although the call failed. */
export function mayBeWritten(error: unknown, id = ''): boolean {
  const { payload } = asPlainObject(error);
  // The service reports what became of the order.
  const hasEnded = taskIdFromResponse(payload) !== '' && isTaskFailed(standardDataRecord(payload).status);
  return !hasEnded && !isRefusedInWords(error, id) && isUnknownSubmitOutcome(error, true, id);
}

/**
 * For paid texts, which the service neither lists nor looks up. When a text doesn't come, the next equal order takes over
 * its id: the service answers with the text that it has written, and doesn't charge for it again. `write` sends the order
 * and reads the text; it throws an `ApiRequestError` for a reply without one.
 */
export async function repeatLostOrders<Text>(
  { client_request_id: newId, ...order }: PlainRecord,
  write: (order: PlainRecord) => Promise<Text>,
): Promise<Text> {
  const lost = lostOrders();
  const key = JSON.stringify(order);
  const id = lost.get(key)?.shift() ?? newId;
  try {
    return await write({ ...order, client_request_id: id });
  } catch (error) {
    // An ended login says nothing about an earlier copy.
    const isOpen = apiErrorStatus(error) === 401 || mayBeWritten(error, String(id));
    if (wasNeverSent(error) || isOpen) lost.set(key, [...(lost.get(key) ?? []), id]);
    throw error;
  }
}
