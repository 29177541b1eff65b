import { apiErrorStatus } from '../../contracts/errors/ApiRequestError';
import { asPlainObject } from '../../contracts/values/records';
import { readStoredJson } from '../base/readStoredJson';
import { writeIfRoom } from '../base/writeIfRoom';

/** They pass, and could also swallow the reply to the request. */
const BUSY_STATUSES = [408, 425, 429, 502, 503, 504];

const MOST_STORED = 20;

/** Keeps a request whose reply was lost from arriving twice, for calls that the service doesn't deduplicate. */
export class LostReplies {
  /** By request: the listed records that aren't its outcome, since they are older or come from another request. */
  private readonly unanswered: Map<string, Set<string>>;
  private readonly storageKey: string;

  /** With a storage key, requests are also recognised after a restart. */
  constructor(storageKey = '') {
    this.storageKey = storageKey;
    const stored = Object.entries(asPlainObject(storageKey && readStoredJson(storageKey)));
    this.unanswered = new Map(
      stored.flatMap(([request, ids]) => (Array.isArray(ids) ? [[request, new Set(ids)]] : [])),
    );
  }

  /**
   * Sends a request. After a failure, the same `request` is looked up first: a record that is new in the list is its
   * outcome, and is returned as `{ id }` instead of sending it again.
   */
  async send<Reply>(
    request: string,
    listIds: () => Promise<readonly string[]>,
    post: () => Promise<Reply>,
  ): Promise<Reply | { id: string }> {
    const earlier = this.unanswered.get(request);
    const ids = await listIds().catch((error) => {
      const status = apiErrorStatus(error);
      // A service that can't list its records may still take a new one.
      if (earlier || !status || BUSY_STATUSES.includes(status)) throw error;
    });
    if (!ids) return post();
    const others = earlier ?? new Set(ids);
    const arrived = ids.find((id) => !others.has(id));
    this.unanswered.set(request, others);
    this.store();
    const outcome = arrived === undefined ? await post() : { id: arrived };
    this.unanswered.delete(request);
    if (this.unanswered.size > 0) {
      const own = arrived ? [arrived] : (await listIds().catch(() => [])).filter((id) => !ids.includes(id));
      for (const known of this.unanswered.values()) for (const id of own) known.add(id);
    }
    this.store();
    return outcome;
  }

  /** Without room, a request is sent all the same: its user has paid. */
  private store(): void {
    if (!this.storageKey) return;
    const latest = [...this.unanswered].slice(-MOST_STORED).map(([request, ids]) => [request, [...ids]]);
    writeIfRoom(this.storageKey, JSON.stringify(Object.fromEntries(latest)));
  }
}

/** Tells a choice of files from another one. */
export const filesKey = (files: readonly File[]): string =>
  files.map(({ name, size, lastModified }) => `${name}:${size}:${lastModified}`).join();
