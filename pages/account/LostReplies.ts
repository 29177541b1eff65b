/** Keeps a request whose reply was lost from arriving twice, for calls that the service doesn't deduplicate. */
export class LostReplies {
  /** By request: the records of its kind that the service listed before it was sent. */
  private readonly unanswered = new Map<string, readonly string[]>();

  /**
   * Sends a request. After a failure, the same `request` is looked up first: a record that is new in the list is its
   * outcome, and is returned as `{ id }` instead of sending it again.
   */
  async send<Reply>(
    request: string,
    listIds: () => Promise<readonly string[]>,
    post: () => Promise<Reply>,
  ): Promise<Reply | { id: string }> {
    const ids = await listIds();
    const before = this.unanswered.get(request) ?? ids;
    const arrived = ids.find((id) => !before.includes(id));
    this.unanswered.set(request, before);
    const outcome = arrived === undefined ? await post() : { id: arrived };
    this.unanswered.delete(request);
    return outcome;
  }
}

/** Tells a choice of files from another one. */
export const filesKey = (files: readonly File[]): string =>
  files.map(({ name, size, lastModified }) => `${name}:${size}:${lastModified}`).join();
