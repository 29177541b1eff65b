import { requestLog } from './drive';
import type { TestClient } from './launchClient';

/**
 * What became of every request for pictures: how often it came, was accepted and was paid for, with its refunds. Only
 * of those in which the given text stands, when there is one.
 */
export async function submissions(client: TestClient, about = '') {
  const ids = (await requestLog(client))
    .filter(({ kind, body }) => kind === 'submit' && JSON.stringify(body).includes(about))
    .map((entry) => entry.clientRequestId);
  const records = [...new Set(ids)].map(async (id) => {
    const record = await client.control('GET', `/submissions/${id}`);
    const { received, accepted, charges, refunds, leaks } = record as {
      received: number;
      accepted: number;
      charges: number[];
      refunds: number[];
      leaks: unknown[];
    };
    return { received, accepted, paid: charges.length - refunds.length, leaks };
  });
  return Promise.all(records);
}

/** Sent once, accepted, and paid for once. */
export const PAID_ONCE = { received: 1, accepted: 1, paid: 1, leaks: [] };

/** How many requests for pictures the service is answering just now. */
export const submissionsUnderWay = async (client: TestClient): Promise<number> =>
  (await requestLog(client)).filter(({ kind, outcome }) => kind === 'submit' && outcome === 'held').length;
