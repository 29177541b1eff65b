import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import type { AccountSession } from '../pages/api/AccountSession';
import { createApiClient } from '../pages/api/ApiClient';
import { openTestPage } from '../pages/api/testing/openTestPage';
import { beginAccountScope } from '../pages/base/accountScope';
import { enterSurroundings, type PageStorage } from '../pages/base/surroundings';
import { type PracticeService, startService } from '../service/startService';
import { type PlainClient, plainClient } from '../service/testing/plainClient';
import { plainHost } from '../service/testing/plainHost';

/**
 * How much faster than real time runs for these pages: their pauses are meant for people. It stands still during
 * calls, or a busy computer would let them time out.
 */
const HURRY = 50;

/** For one test file: a practice service, new for each test, and signed-in pages in Node that work with it. */
export function practicePages() {
  let service: PracticeService;
  let client: PlainClient;
  let account: AccountSession;

  async function reset(): Promise<void> {
    client = plainClient(service);
    await client.control('POST', '/reset');
    account = (await client.signIn()).body;
  }
  beforeAll(async () => {
    service = await startService({ plain: true });
  });
  afterAll(() => service.stop());
  beforeEach(reset);

  return {
    reset,
    order: (name: string, value?: unknown, more: object = {}) =>
      client.control('POST', '/scenarios', { name, value, ...more }),

    /** Opens a page on what an earlier one has stored; see `plainHost` for the moment of its death. */
    openPage(storage: PageStorage, killedAt?: number) {
      const host = plainHost(client, killedAt);
      vi.stubGlobal('orvanta', host.bridge);
      const { after, ...page } = openTestPage(storage);
      const [start, opened] = [Date.now(), performance.now()];
      const now = () => Math.round(start + (performance.now() - opened - host.busyTime()) * HURRY);
      enterSurroundings({
        ...page,
        now,
        after(milliseconds, step) {
          const due = now() + milliseconds;
          const wait = (): (() => void) =>
            after(Math.max(0, due - now()) / HURRY, () => {
              if (!host.isAlive()) return;
              if (now() < due) callOff = wait();
              else step();
            });
          let callOff = wait();
          return () => callOff();
        },
      });
      beginAccountScope(account);
      const api = createApiClient({ baseUrl: service.origin, accessToken: account.access_token });
      return { host, api, account };
    },

    /** What the service was asked to make, and what all of it costs in the end. */
    async submissions() {
      const { entries } = await client.control('GET', '/log');
      const ids: string[] = entries
        .filter(({ kind }: { kind: string }) => kind === 'submit')
        .map(({ clientRequestId }: { clientRequestId: string }) => clientRequestId);
      const points = await Promise.all(
        [...new Set(ids)].map(async (id): Promise<number[]> => {
          const { charges, refunds } = await client.control('GET', `/submissions/${id}`);
          return [...charges, ...refunds.map((refund: number) => -refund)];
        }),
      );
      const cost = points.flat().reduce((total, each) => total + each, 0);
      return { cost, requests: new Set(ids).size, isEachSentOnce: new Set(ids).size === ids.length };
    },
  };
}
