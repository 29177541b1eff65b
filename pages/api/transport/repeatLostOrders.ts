import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { isUnknownSubmitOutcome, wasNeverSent } from '../../../contracts/errors/unknownOutcome';
import type { PlainRecord } from '../../../contracts/values/records';
import { accountWide } from '../../base/accountScope';

/** The ids of each order's lost replies. Another login of the account gets the same answers. */
const lostOrders = accountWide(() => new Map<string, unknown[]>());

/**
 * For paid texts, which the service neither lists nor looks up. When a reply is lost, the next equal order takes over its
 * id: the service answers with the text that it has written, and doesn't charge for it again.
 */
export function repeatLostOrders(send: (order: PlainRecord) => Promise<unknown>) {
  return async ({ client_request_id: newId, ...order }: PlainRecord): Promise<unknown> => {
    const lost = lostOrders();
    const key = JSON.stringify(order);
    const id = lost.get(key)?.shift() ?? newId;
    try {
      return await send({ ...order, client_request_id: id });
    } catch (error) {
      // An ended login says nothing about an earlier copy.
      const isOpen = apiErrorStatus(error) === 401 || isUnknownSubmitOutcome(error, true, String(id));
      if (wasNeverSent(error) || isOpen) lost.set(key, [...(lost.get(key) ?? []), id]);
      throw error;
    }
  };
}
