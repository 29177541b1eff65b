import { accountWide } from '../../base/accountScope';

/** By what was asked for. */
const openOrders = accountWide(() => new Map<string, Promise<unknown>>());

/**
 * Orders a paid text. While the same is being written for an earlier sign-in, whose page is gone, the press gets that
 * one: it is paid for.
 */
export function shareOpenOrder<Text>(asked: unknown, write: () => Promise<Text>): Promise<Text> {
  const orders = openOrders();
  const key = JSON.stringify(asked);
  const order = (orders.get(key) as Promise<Text> | undefined) ?? write().finally(() => orders.delete(key));
  orders.set(key, order);
  return order;
}
