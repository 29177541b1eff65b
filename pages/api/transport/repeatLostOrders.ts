import { isUnknownSubmitOutcome, wasNeverSent } from '../../../contracts/errors/unknownOutcome';
import type { PlainRecord } from '../../../contracts/values/records';

/**
 * For paid texts, which the service neither lists nor looks up. When a reply is lost, the next equal order takes over its
 * id: the service answers with the text that it has written, and doesn't charge for it again.
 */
export function repeatLostOrders(send: (order: PlainRecord) => Promise<unknown>) {
  const lost = new Map<string, unknown[]>();
  return async ({ client_request_id: newId, ...order }: PlainRecord): Promise<unknown> => {
    const key = JSON.stringify(order);
    const id = lost.get(key)?.shift() ?? newId;
    try {
      return await send({ ...order, client_request_id: id });
    } catch (error) {
      if (wasNeverSent(error) || isUnknownSubmitOutcome(error, true, String(id)))
        lost.set(key, [...(lost.get(key) ?? []), id]);
      throw error;
    }
  };
}
