/** Whether a reply to a download carries the whole file: 202 means "not yet", and a range may be only a part. */
export function isWholeReply(status: number, contentRange: string): boolean {
  const [, last, size] = /^bytes 0-(\d+)\/(\d+)$/.exec(contentRange) ?? [];
  if (status === 206) return Number(last) + 1 === Number(size);
  return status >= 200 && status < 300 && status !== 202;
}
