import { apiErrorStatus } from '../../contracts/errors/ApiRequestError';

/** They pass, and could also swallow the reply to the request. */
const BUSY_STATUSES = [408, 425, 429, 502, 503, 504];

/** Keeps a request whose reply was lost from arriving twice, for calls that the service doesn't deduplicate. */
export class LostReplies {
  /** By request: the listed records that aren't its outcome, since they are older or come from another request. */
  private readonly unanswered = new Map<string, Set<string>>();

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
    const outcome = arrived === undefined ? await post() : { id: arrived };
    this.unanswered.delete(request);
    if (this.unanswered.size > 0) {
      const own = arrived ? [arrived] : (await listIds().catch(() => [])).filter((id) => !ids.includes(id));
      for (const known of this.unanswered.values()) for (const id of own) known.add(id);
    }
    return outcome;
  }
}

/** Tells a choice of files from another one. */
export const filesKey = (files: readonly File[]): string =>
  files.map(({ name, size, lastModified }) => `${name}:${size}:${lastModified}`).join();
